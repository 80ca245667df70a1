import type {Browser, Page} from '@playwright/test';

interface TraceEvent {
  name: string;
  ph: string;
  pid: number;
  tid: number;
  ts: number;
  /** µs by the clock, and of the processor's own work. */
  dur?: number;
  tdur?: number;
  args?: {name?: string; data?: {processId?: number; url?: string; frames?: FrameOfPage[]}};
}

interface FrameOfPage {
  processId?: number;
  url?: string;
}

/** The browser's tools keep every answer that a script fetches as text; no passenger has them open. */
const KEPT_AS_TEXT = 'TextResourceDecoder::Decode';

/**
 * Runs the steps and answers the longest time (ms) for which the page's main thread was busy without a pause. `own`
 * counts the thread's work alone, without its waits for graphics that the browser computes in software here, and without
 * what the measuring costs.
 */
export async function longestTask(
  browser: Browser,
  page: Page,
  steps: () => Promise<void>,
  {own = false} = {},
): Promise<number> {
  await browser.startTracing(page, {
    categories: ['toplevel', 'disabled-by-default-devtools.timeline', 'devtools.timeline', ...(own ? ['blink'] : [])],
  });
  await steps();
  const {traceEvents}: {traceEvents: TraceEvent[]} = JSON.parse((await browser.stopTracing()).toString());
  const pages = processesOfPages(traceEvents);
  const main = traceEvents.filter(({name, args}) => name === 'thread_name' && args?.name === 'CrRendererMain');
  const onMain = (event: TraceEvent) =>
    pages.has(event.pid) && main.some(({pid, tid}) => pid === event.pid && tid === event.tid);
  const tasks = traceEvents.filter(event => /RunTask$/.test(event.name) && event.dur !== undefined && onMain(event));
  if (tasks.length === 0) throw new Error('the trace holds no task of the page');
  const kept = traceEvents.filter(event => event.name === KEPT_AS_TEXT && onMain(event));
  const ownTime = ({ts, dur = 0, tdur = dur, pid}: TraceEvent) =>
    kept
      .filter(answer => answer.pid === pid && answer.ts >= ts && answer.ts < ts + dur)
      .reduce((time, answer) => time - (answer.tdur ?? answer.dur ?? 0), tdur);
  return Math.max(...tasks.map(task => (own ? ownTime(task) : (task.dur ?? 0)))) / 1000;
}

/** The browser draws its own address bar as a page, too, whose start takes longer than anything of ours. */
function processesOfPages(events: readonly TraceEvent[]): Set<number | undefined> {
  const frames = events.flatMap(({name, args}) => {
    if (name === 'TracingStartedInBrowser') return args?.data?.frames ?? [];
    return name === 'FrameCommittedInBrowser' ? (args?.data ?? []) : [];
  });
  return new Set(frames.filter(({url}) => url?.startsWith('http')).map(({processId}) => processId));
}
