/** The account drawer's gestures, keys and depth. */
export function bindPassengerMenu(): void {}

export function closePassengerMenu(): void {}
