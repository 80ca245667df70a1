/** Made at its first use and kept. The first formatter of dates or numbers, for one, costs a start 10 ms and more. */
export function whenNeeded<Value>(make: () => Value): () => Value {
  let made: Value | undefined;
  return () => {
    made ??= make();
    return made;
  };
}
