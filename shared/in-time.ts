export const LOST = 'Връзката е прекъсната. Опитайте отново.';

/** What the work comes to, or a lost connection once `limit` milliseconds are over. */
export async function inTime<Answer>(work: Promise<Answer>, limit = 20_000): Promise<Answer> {
  let deadline: ReturnType<typeof setTimeout> | undefined;
  const late = new Promise<never>((_, reject) => {
    deadline = setTimeout(() => reject(new Error(LOST)), limit);
  });
  return Promise.race([work, late]).finally(() => clearTimeout(deadline));
}
