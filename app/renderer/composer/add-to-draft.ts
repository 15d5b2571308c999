/** Appends dictated text to the draft, separated by a space. */
export function appendDictatedText(draft: string, dictatedText: string): string {
  const trimmedDraft = draft.trim();
  return trimmedDraft ? `${trimmedDraft} ${dictatedText}` : dictatedText;
}

/** Appends a text to the draft, as a new paragraph unless white space already separates them. */
export function appendParagraph(draft: string, text: string): string {
  const isSeparated = !draft || /\s$/.test(draft) || /^\s/.test(text);
  return `${draft}${isSeparated ? '' : '\n\n'}${text}`;
}

/**
 * Returns the draft after a queued message was moved back to the composer: the message, followed by any text that was
 * typed in the meantime.
 */
export function mergeRecalledMessageIntoDraft(
  currentDraft: string,
  draftBeforeRecall: string,
  recalledMessage: string,
): string {
  return currentDraft === draftBeforeRecall || !currentDraft
    ? recalledMessage
    : `${recalledMessage}\n${currentDraft}`;
}
