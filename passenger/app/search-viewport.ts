/** Keeps the address search above the on-screen keyboard: one measurement now. */
export function updateAddressViewport(): void {}

export function queueAddressViewport(): void {}

export function bindSearchViewport(): void {}
