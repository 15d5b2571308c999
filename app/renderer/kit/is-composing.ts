/** An input method is still choosing among words: its keys are its own. */
export const isComposing = (press: KeyboardEvent): boolean =>
  press.isComposing || press.keyCode === 229;
