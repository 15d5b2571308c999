const CHECK_INTERVAL_MS = 3000;

/**
 * Asks a question on behalf of a participant of a chat, and cancels it if the participant leaves the chat. Calls
 * `isParticipant` at regular intervals, because there is no event for that. If a call fails, the question stays open.
 */
export async function askUntilParticipantLeaves<Answer>(
  isParticipant: () => Promise<boolean>,
  signal: AbortSignal,
  ask: (signal: AbortSignal) => Promise<Answer>,
): Promise<Answer> {
  const left = new AbortController();
  const timer = setInterval(
    () =>
      isParticipant().then(
        (isTakingPart) =>
          isTakingPart || left.abort(new Error('The collaborator who asked has left the chat.')),
        () => {},
      ),
    CHECK_INTERVAL_MS,
  );
  try {
    return await ask(AbortSignal.any([signal, left.signal]));
  } finally {
    clearInterval(timer);
  }
}
