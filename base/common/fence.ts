/**
 * Remembers the current values of everything that a longer operation depends on, such as the signed-in account. Returns
 * a function that checks whether all values are still the same. The operation has to call it after each `await`.
 */
export function createFence(...getters: (() => unknown)[]): () => boolean {
  const initialValues = getters.map((getValue) => getValue());
  return () => getters.every((getValue, index) => Object.is(getValue(), initialValues[index]));
}
