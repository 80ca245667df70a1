export interface Timers {
  now(): number;
  schedule(work: () => void, ms: number): unknown;
  cancel(timer: never): void;
}

/** Rings at one moment, once. Timers stand still while the phone sleeps, so setting that moment again measures anew. */
export function createAlarm({now, schedule, cancel}: Timers, ring: () => void) {
  const alarm = {due: null as number | null, set, stop};
  let timer: unknown;

  function set(moment: number): void {
    if (moment === alarm.due && moment <= now()) return; // it has rung
    stop();
    alarm.due = moment;
    wait(moment);
  }
  function wait(moment: number): void {
    // a timer may be a little early
    timer = schedule(() => (now() < moment ? wait(moment) : ring()), Math.max(1, moment - now()));
  }
  function stop(): void {
    if (alarm.due !== null) cancel(timer as never);
    alarm.due = null;
  }
  return alarm;
}
