/** Waits for an operation and returns whether it has succeeded. Ignores the error. */
export const succeeds = (operation: Promise<unknown>): Promise<boolean> =>
  operation.then(
    () => true,
    () => false,
  );
