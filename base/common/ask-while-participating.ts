const CHECK_INTERVAL_MS = 3000;

/**
 * Asks a question on behalf of a participant of a chat, and cancels it if the participant leaves the chat. Calls
 * `isParticipant` at regular intervals, because no event reports that someone leaves. The question stays open while
 * `isParticipant` fails.
 */
export async function askUntilParticipantLeaves<Answer>(
  isParticipant: () => Promise<boolean>,
  signal: AbortSignal,
  ask: (signal: AbortSignal) => Promise<Answer>,
): Promise<Answer> {
  const leaveController = new AbortController();
  const cancelAfterLeaving = async () => {
    const isTakingPart = await isParticipant().catch(() => true);
    if (isTakingPart) return;
    leaveController.abort(new Error('The collaborator who requested this has left the chat.'));
  };
  const timer = setInterval(cancelAfterLeaving, CHECK_INTERVAL_MS);
  try {
    return await ask(AbortSignal.any([signal, leaveController.signal]));
  } finally {
    clearInterval(timer);
  }
}
