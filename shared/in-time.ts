export const LOST = 'Връзката е прекъсната. Опитайте отново.';

/** What the work comes to, or a lost connection once `limit` milliseconds are over. */
export const inTime = <Answer>(work: Promise<Answer>, limit = 20_000): Promise<Answer> =>
  waitFor(work, limit, () => {
    throw new Error(LOST);
  });

/** What the work comes to, or null once `limit` milliseconds are over: for whoever goes on without it. */
export const soon = <Answer>(work: Promise<Answer>, limit: number): Promise<Answer | null> =>
  waitFor(work, limit, () => null);

function waitFor<Answer, Late>(work: Promise<Answer>, limit: number, late: () => Late): Promise<Answer | Late> {
  let deadline: ReturnType<typeof setTimeout> | undefined;
  const over = new Promise(resolve => {
    deadline = setTimeout(resolve, limit);
  });
  return Promise.race([work, over.then(late)]).finally(() => clearTimeout(deadline));
}
