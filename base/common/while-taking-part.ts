const LOOK_EVERY_MS = 3000;

/**
 * Asks something for somebody as long as he takes part in the chat. Nobody tells when he leaves, so it
 * is looked up while the question is open; a look that fails says nothing.
 */
export async function whileTakingPart<Answer>(
  takesPart: () => Promise<boolean>,
  signal: AbortSignal,
  ask: (signal: AbortSignal) => Promise<Answer>,
): Promise<Answer> {
  const left = new AbortController();
  const timer = setInterval(
    () =>
      takesPart().then(
        (isThere) => isThere || left.abort(new Error('Whoever asked has left the chat.')),
        () => {},
      ),
    LOOK_EVERY_MS,
  );
  try {
    return await ask(AbortSignal.any([signal, left.signal]));
  } finally {
    clearInterval(timer);
  }
}
