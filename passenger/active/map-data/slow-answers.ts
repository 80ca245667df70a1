import type {GlobalDispatcher, WorkerGlobalScopeInterface} from 'maplibre-gl';
import {steadyNow} from '../../../shared/steady-clock.ts';

/*
 * The renderer's workers ask for tiles and read them to the end before the page hears of any. On a weak line that takes a
 * minute, in which a tile that arrives looks like one that is lost. So an answer that takes long tells that it moves.
 */

const MOVED = 'slow-answer-moved';
const EVERY = 1000; // ms between two words about one answer; what is there sooner says none

interface Word {
  address: string;
  /** ms since it was asked for; the page's clock is another one */
  age: number;
}

export interface SlowAnswer {
  address: string;
  /** When it was asked for, by the steady clock. */
  asked: number;
}

interface Question {
  whole: Promise<{answer: Response; bytes: ArrayBuffer}>;
  ending: AbortController;
  waiting: number;
}

type RendererWorker = Pick<WorkerGlobalScopeInterface, 'worker'> & {fetch: typeof fetch};

/**
 * For the renderer's worker. Several sources draw from one tile and ask for it at the same moment, which not every browser
 * makes one request. They share it here, so that it comes once and its address says whose bytes they are.
 */
export function tellOfSlowAnswers(scope: RendererWorker): void {
  const {fetch} = scope;
  const underWay = new Map<string, Question>();

  scope.fetch = async (...asked) => {
    const request = new Request(...asked);
    const {signal} = request;
    signal.throwIfAborted();
    const key = `${request.cache} ${request.url}`;
    const question = underWay.get(key) ?? begin(key, request);
    question.waiting++;
    const left = new Promise<never>((_, reject) => {
      signal.addEventListener('abort', () => {
        reject(signal.reason);
        forget(key, question); // whoever asks again has given this one up
        if (--question.waiting === 0) question.ending.abort(signal.reason);
      });
    });
    const {answer, bytes} = await Promise.race([question.whole, left]);
    if (!answer.ok) return new Response(bytes, answer);
    const json = async () => JSON.parse(new TextDecoder().decode(bytes));
    return Object.assign(new Response(null, answer), {arrayBuffer: async () => bytes, json});
  };

  function begin(key: string, request: Request): Question {
    const ending = new AbortController();
    const question = {ending, waiting: 0, whole: read(request, ending.signal)};
    underWay.set(key, question);
    const over = () => forget(key, question);
    question.whole.then(over, over);
    return question;
  }

  function forget(key: string, question: Question): void {
    if (underWay.get(key) === question) underWay.delete(key);
  }

  async function read(request: Request, signal: AbortSignal) {
    const asked = performance.now();
    let told = asked;
    const moved = () => {
      const now = performance.now();
      if (now - told < EVERY) return;
      told = now;
      const data: Word = {address: request.url, age: now - asked};
      void scope.worker.actor.sendAsync({type: MOVED, data, targetMapId: 'global-dispatcher'} as never);
    };
    const {referrer, referrerPolicy} = request; // another signal alone would take them away
    const answer = await fetch(request, {signal, referrer, referrerPolicy});
    moved();
    return {answer, bytes: await readWhole(answer, moved)};
  }
}

async function readWhole({body}: Response, moved: () => void): Promise<ArrayBuffer> {
  const reader = body?.getReader();
  const parts: Uint8Array[] = [];
  let length = 0;
  for (let part = await reader?.read(); part?.value; part = await reader?.read()) {
    moved();
    parts.push(part.value);
    length += part.value.length;
  }
  const whole = new Uint8Array(length);
  let at = 0;
  for (const part of parts) {
    whole.set(part, at);
    at += part.length;
  }
  return whole.buffer;
}

/** For the page, once: its maps then hear of them. */
export function hearOfSlowAnswers(workers: GlobalDispatcher): void {
  void workers.registerMessageHandler(MOVED, async (_, {address, age}: Word) => {
    const detail: SlowAnswer = {address, asked: steadyNow() - age};
    dispatchEvent(new CustomEvent(MOVED, {detail}));
  });
}

export function whenSlowAnswerMoves(work: (answer: SlowAnswer) => void, signal: AbortSignal): void {
  addEventListener(MOVED, event => work((event as CustomEvent<SlowAnswer>).detail), {signal});
}
