import type { ComposerStatus } from './composer-facts';
import type { CaretPlace } from './editor/prompt-field';

/** The action of a key press. Null leaves the key to the editor; "nothing" ignores it and keeps it from the editor. */
export type KeyAction = 'send' | 'steer' | 'nothing' | 'recall' | 'older' | 'newer' | null;

export interface PromptKey
  extends Pick<KeyboardEvent, 'key' | 'shiftKey' | 'metaKey' | 'ctrlKey' | 'altKey'> {
  caret: CaretPlace;
  /** Whether the field shows an earlier prompt from the history. */
  isBrowsing: boolean;
  /** Whether there is a queued message that can be recalled. */
  canRecall: boolean;
}

export function getKeyAction(press: PromptKey, facts: ComposerStatus): KeyAction {
  const { key, shiftKey, metaKey, ctrlKey, altKey, caret, isBrowsing } = press;
  // In a list or code, arrow keys move the caret, except while the user browses earlier prompts.
  const isLeftToEditor =
    shiftKey || metaKey || ctrlKey || altKey || (caret.isInBlock && !isBrowsing);
  switch (key) {
    case 'Enter':
      if (shiftKey) return null;
      if (metaKey || ctrlKey) {
        if (facts.canSteer && facts.hasText) return 'steer';
      } else if (!facts.hasContent && caret.isInBlock) {
        // Lets the editor handle Enter in an empty list item or quotation, where the key ends the list or quotation.
        return null;
      }
      return facts.isReadyToSend ? 'send' : 'nothing';
    case 'ArrowUp':
      if (isLeftToEditor || !caret.atStart) return null;
      return press.canRecall && !isBrowsing && !facts.hasText ? 'recall' : 'older';
    case 'ArrowDown':
      if (isLeftToEditor || !caret.atEnd) return null;
      return 'newer';
    default:
      return null;
  }
}
