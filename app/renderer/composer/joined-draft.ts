/** What was said follows the draft after one blank. */
export function withTranscript(draft: string, transcript: string): string {
  const before = draft.trim();
  return before ? `${before} ${transcript}` : transcript;
}

/** Appends a text as a new paragraph, unless there is already white space between it and the draft. */
export function appendParagraph(draft: string, text: string): string {
  const isApart = !draft || /\s$/.test(draft) || /^\s/.test(text);
  return `${draft}${isApart ? '' : '\n\n'}${text}`;
}

/** A message that was taken back from the queue comes before what was written meanwhile. */
export function withRecalledMessage(draft: string, draftBefore: string, message: string): string {
  return draft === draftBefore || !draft ? message : `${message}\n${draft}`;
}
