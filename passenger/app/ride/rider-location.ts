/** Makes `OstrelRiderLocation`, which shares where the waiting passenger stands with the driver. */
export function installRiderLocation(): void {}
