/*
 * Defines the shortcuts that the settings list and the search over them. Custom rows are built
 * from the user's bindings, while the application rows are constant. Both have the same shape, so
 * one filter and one way of turning a binding into key caps serve them all. The rows are for
 * display and search; nothing here reacts to a key press.
 */
import { containsMatch, createSearchPattern } from '../../../../base/common/search-pattern';
import {
  DEFAULT_KEYBOARD_SHORTCUTS,
  type KeyboardShortcutBinding,
  type KeyboardShortcuts,
  type ShortcutModifier,
} from '../../composer/shortcuts/keyboard-shortcuts';
import { getLabelsForOperatingSystem, type KeyCap } from '../../services/platform/system-terms';

export interface ShortcutRow {
  id: string;
  label: string;
  description: string;
  binding: KeyboardShortcutBinding;
  /** Whether the shortcut is for dictation. It is hidden if dictation isn't available. */
  isForVoice?: boolean;
}

export interface CustomShortcutRow extends ShortcutRow {
  /**
   * Narrowed to the names of the saved shortcuts, so that a row's ID can be used to replace its
   * binding.
   */
  id: keyof KeyboardShortcuts;
}

const keys = (key: string, ...modifiers: ShortcutModifier[]) => ({ modifiers, key });

/**
 * The order here is the order on the screen. Without an argument, the rows show the default
 * bindings.
 */
export const createCustomShortcutRows = (
  shortcuts: KeyboardShortcuts = DEFAULT_KEYBOARD_SHORTCUTS,
): CustomShortcutRow[] => [
  {
    id: 'dictation',
    label: 'Start or stop dictation',
    description: 'Record up to two minutes, then insert an editable transcript in the composer.',
    binding: shortcuts.dictation,
    isForVoice: true,
  },
  {
    id: 'composer',
    label: 'Focus message composer',
    description: 'Move focus to the message field in the active chat.',
    binding: shortcuts.composer,
  },
];

/**
 * “primary” stands for a modifier that depends on the system: it is searched as “command” on a
 * Mac.
 */
export const applicationShortcutRows: readonly ShortcutRow[] = [
  {
    id: 'new-chat',
    label: 'New chat',
    description: 'Start a new chat in the active project.',
    binding: keys('N', 'primary'),
  },
  {
    id: 'search-chats',
    label: 'Search chats',
    description: 'Search across chats and projects.',
    binding: keys('G', 'primary'),
  },
  {
    id: 'find-chat',
    label: 'Find in chat',
    description: 'Find text in the current conversation.',
    binding: keys('F', 'primary'),
  },
  {
    id: 'toggle-sidebar',
    label: 'Toggle sidebar',
    description: 'Show or hide the navigation sidebar.',
    binding: keys('B', 'primary'),
  },
  {
    id: 'open-settings',
    label: 'Open settings',
    description: 'Open Vostrel settings.',
    binding: keys(',', 'primary'),
  },
  {
    id: 'leave-page',
    label: 'Leave page',
    description: 'Move the focus from a web page to the address bar.',
    binding: keys('F6'),
  },
  {
    id: 'send-message',
    label: 'Send message',
    description: 'Send the current message.',
    binding: keys('Enter'),
  },
  {
    id: 'new-line',
    label: 'New line',
    description: 'Add a line without sending the message.',
    binding: keys('Enter', 'shift'),
  },
  {
    id: 'cancel-dictation',
    label: 'Cancel dictation',
    description: 'Stop recording without transcribing.',
    binding: keys('Esc'),
    isForVoice: true,
  },
];

export const getKeyCaps = ({ modifiers, key }: KeyboardShortcutBinding, isMac: boolean): KeyCap[] =>
  getLabelsForOperatingSystem(isMac).keyCaps(key, modifiers);

/**
 * Some caps have a separate name for screen readers and the search. The others use their label.
 */
export const getKeyCapName = ({ label, name = label }: KeyCap) => name;

/** Returns the shortcuts whose label, description or key names match the query. */
export function filterShortcuts<Row extends ShortcutRow>(
  rows: readonly Row[],
  query: string,
  isMac: boolean,
): Row[] {
  // Each row is matched as one text: label, description, then key names with spaces between them.
  // The default composer shortcut ends in “Control Shift L”, so “control shift” finds it. Spaces
  // around the query are ignored.
  const pattern = createSearchPattern(query.trim());
  return rows.filter(({ label, description, binding }) =>
    containsMatch(
      [label, description, ...getKeyCaps(binding, isMac).map(getKeyCapName)].join(' '),
      pattern,
    ),
  );
}
