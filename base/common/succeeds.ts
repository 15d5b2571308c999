/** Returns whether an operation succeeds, if the reason for a failure doesn't matter. */
export const succeeds = (operation: Promise<unknown>): Promise<boolean> =>
  operation.then(
    () => true,
    () => false,
  );
