/** For whom only counts whether it works, and not why it doesn't. */
export const succeeds = (operation: Promise<unknown>): Promise<boolean> =>
  operation.then(
    () => true,
    () => false,
  );
