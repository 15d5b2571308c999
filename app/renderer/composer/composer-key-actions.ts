import type { ComposerStatus } from './composer-facts';
import type { CaretPlace } from './editor/prompt-field';

/**
 * What happens when a key is pressed. With null, the editor handles the key. With "nothing", the key has no effect at
 * all.
 */
export type KeyAction = 'send' | 'steer' | 'nothing' | 'recall' | 'older' | 'newer' | null;

export interface PromptKey
  extends Pick<KeyboardEvent, 'key' | 'shiftKey' | 'metaKey' | 'ctrlKey' | 'altKey'> {
  caret: CaretPlace;
  /** Whether the field shows an earlier prompt from the history. */
  isBrowsing: boolean;
  /** Whether there is a queued message that can be recalled. */
  canRecall: boolean;
}

function getEnterAction(press: PromptKey, facts: ComposerStatus): KeyAction {
  if (press.shiftKey) return null;
  const hasModifier = press.metaKey || press.ctrlKey;
  if (hasModifier && facts.canSteer && facts.hasText) return 'steer';
  // Lets the editor handle Enter in an empty list item or quotation, where the key ends the list or quotation.
  if (!hasModifier && !facts.hasContent && press.caret.isInBlock) return null;
  return facts.isReadyToSend ? 'send' : 'nothing';
}

export function getKeyAction(press: PromptKey, facts: ComposerStatus): KeyAction {
  const { key, caret, isBrowsing } = press;
  if (key === 'Enter') return getEnterAction(press, facts);
  const hasModifier = press.shiftKey || press.metaKey || press.ctrlKey || press.altKey;
  // In a list or code, arrow keys move the caret, except while the user browses earlier prompts.
  if (hasModifier || (caret.isInBlock && !isBrowsing)) return null;
  if (key === 'ArrowUp' && caret.atStart) {
    return press.canRecall && !isBrowsing && !facts.hasText ? 'recall' : 'older';
  }
  return key === 'ArrowDown' && caret.atEnd ? 'newer' : null;
}
