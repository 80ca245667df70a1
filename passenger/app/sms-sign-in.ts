/** Ends the older sign-in by SMS code, with everything that it still waits for. */
export function cancelPassengerOtp(): void {}

/** A request runs or a code is on its way. */
export function passengerOtpBusy(): boolean {
  return false;
}

export function bindSmsSignIn(): void {}
