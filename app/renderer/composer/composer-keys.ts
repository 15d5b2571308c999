import type { ComposerFacts } from './composer-facts';
import type { CaretPlace } from './editor/prompt-field';

/** What a key does: null leaves it to the editor, "nothing" takes it from there. */
export type KeyAction = 'send' | 'steer' | 'nothing' | 'recall' | 'older' | 'newer' | null;

export interface PromptKey
  extends Pick<KeyboardEvent, 'key' | 'shiftKey' | 'metaKey' | 'ctrlKey' | 'altKey'> {
  caret: CaretPlace;
  /** An entry of the history is shown. */
  isBrowsing: boolean;
  /** A queued message can be taken back. */
  canRecall: boolean;
}

export function keyAction(press: PromptKey, facts: ComposerFacts): KeyAction {
  const { key, shiftKey, metaKey, ctrlKey, altKey, caret, isBrowsing } = press;
  // Whoever looks through earlier prompts gets out of each of them.
  const isStaying = shiftKey || metaKey || ctrlKey || altKey || (caret.isInBlock && !isBrowsing);
  switch (key) {
    case 'Enter':
      if (shiftKey) return null;
      if (metaKey || ctrlKey) {
        if (facts.canSteer && facts.hasText) return 'steer';
      } else if (!facts.hasContent && caret.isInBlock) {
        // The editor ends an empty list or quotation.
        return null;
      }
      return facts.isReadyToSend ? 'send' : 'nothing';
    case 'ArrowUp':
      if (isStaying || !caret.atStart) return null;
      return press.canRecall && !isBrowsing && !facts.hasText ? 'recall' : 'older';
    case 'ArrowDown':
      if (isStaying || !caret.atEnd) return null;
      return 'newer';
    default:
      return null;
  }
}
