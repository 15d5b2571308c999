import type { ComposerStatus } from './composer-facts';
import type { CaretPlace } from './editor/prompt-field';

/** The effect of a key press. With null, the editor handles the key. With "nothing", the key has no effect at all. */
export type KeyAction = 'send' | 'steer' | 'nothing' | 'recall' | 'older' | 'newer' | null;

export interface PromptKey
  extends Pick<KeyboardEvent, 'key' | 'shiftKey' | 'metaKey' | 'ctrlKey' | 'altKey'> {
  caret: CaretPlace;
  /** Whether the field shows an earlier prompt from the history. */
  isBrowsing: boolean;
  /** Whether there is a queued message that can be moved back to the composer. */
  canRecall: boolean;
}

function getEnterAction(press: PromptKey, status: ComposerStatus): KeyAction {
  if (press.shiftKey) return null;
  const hasModifier = press.metaKey || press.ctrlKey;
  if (hasModifier && status.canSteer && status.hasText) return 'steer';
  // Lets the editor handle Enter in an empty list item or quotation, where the key ends the list or quotation.
  if (!hasModifier && !status.hasContent && press.caret.isInBlock) return null;
  return status.isReadyToSend ? 'send' : 'nothing';
}

export function getComposerKeyAction(press: PromptKey, status: ComposerStatus): KeyAction {
  const { key, caret, isBrowsing } = press;
  if (key === 'Enter') return getEnterAction(press, status);
  const hasModifier = press.shiftKey || press.metaKey || press.ctrlKey || press.altKey;
  // Let the editor handle keys with a modifier. Also let it handle keys inside a block, unless the user is browsing the
  // prompt history.
  if (hasModifier || (caret.isInBlock && !isBrowsing)) return null;
  if (key === 'ArrowUp' && caret.atStart) {
    return press.canRecall && !isBrowsing && !status.hasText ? 'recall' : 'older';
  }
  return key === 'ArrowDown' && caret.atEnd ? 'newer' : null;
}
