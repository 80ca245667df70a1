export interface Timers {
  now(): number;
  schedule(work: () => void, ms: number): unknown;
  cancel(timer: never): void;
}

/** Rings at one moment; setting the same moment again changes nothing. */
export function createAlarm({now, schedule, cancel}: Timers, ring: () => void) {
  const alarm = {due: null as number | null, set, stop};
  let timer: unknown;

  function set(moment: number): void {
    if (moment === alarm.due) return;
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
