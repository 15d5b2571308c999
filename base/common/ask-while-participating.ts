const CHECK_INTERVAL_MS = 3000;

/**
 * Asks a question on behalf of a participant of a chat, and cancels it if the participant leaves the chat. No event
 * reports that someone leaves, so this calls `isStillInChat` at regular intervals. Errors of `isStillInChat` are
 * ignored, so that a failed check doesn't cancel the question.
 */
export async function askUnlessParticipantLeavesChat<Answer>(
  isStillInChat: () => Promise<boolean>,
  signal: AbortSignal,
  ask: (signal: AbortSignal) => Promise<Answer>,
): Promise<Answer> {
  const leaveController = new AbortController();
  const cancelAfterLeaving = async () => {
    const isInChat = await isStillInChat().catch(() => true);
    if (isInChat) return;
    leaveController.abort(new Error('The collaborator who requested this has left the chat.'));
  };
  const timer = setInterval(cancelAfterLeaving, CHECK_INTERVAL_MS);
  try {
    return await ask(AbortSignal.any([signal, leaveController.signal]));
  } finally {
    clearInterval(timer);
  }
}
