/** Takes the place of the runtime's own "fetch failed" where the user reads the message. */
export function serviceAway(cause: unknown): never {
  throw new Error('The cloud service cannot be reached. Check your connection and try again.', {
    cause,
  });
}
