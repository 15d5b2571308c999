/*
 * Lists the custom and built-in shortcuts, filters them by a search, and lets the user record new
 * keys for the custom ones. The section owns the state: the query, the current shortcuts and the
 * ID of the row being recorded. Rows are derived from that state on each render, and a row reports
 * a new binding back through its `editing` callbacks. A recorded binding and a reset both go
 * through `take`, which keeps the screen and the saved shortcuts the same.
 */
import { useRef, useState } from 'react';
import {
  DEFAULT_KEYBOARD_SHORTCUTS,
  type KeyboardShortcuts,
  readKeyboardShortcuts,
  saveKeyboardShortcuts,
} from '../../composer/shortcuts/keyboard-shortcuts';
import { Button, SearchInput } from '../../kit';
import { usePlatform } from '../../services/platform/platform-provider';
import { useIsVoiceInputAvailable } from '../../services/voice-input-availability';
import { EmptySection, SectionHeader, SettingsBlock } from '../section-layout';
import type { SettingsSectionProps } from '../settings-section';
import './keyboard-shortcuts-settings.css';
import {
  applicationShortcutRows,
  createCustomShortcutRows,
  filterShortcuts,
  type ShortcutRow,
} from './shortcut-rows';
import { ShortcutSetting } from './shortcut-setting';

export function KeyboardShortcutsSettings({ active }: SettingsSectionProps) {
  const isMac = usePlatform().isMac();
  const search = useRef<HTMLInputElement>(null);
  const [query, setQuery] = useState('');
  // The saved shortcuts are read on the first render. After that, this state changes through
  // `take` alone.
  const [shortcuts, setShortcuts] = useState(() => readKeyboardShortcuts());
  // A single ID, so at most one row records at a time. Editing another row ends the first
  // recording.
  const [editedId, setEditedId] = useState<keyof KeyboardShortcuts | null>(null);
  // Ends a recording when the section is left. React renders again at once with the new state, and
  // the check of `editedId` keeps this from looping.
  if (!active && editedId) setEditedId(null);

  // Expects the complete set of shortcuts, not just the changed one, because it replaces the state
  // and is saved as a whole.
  const take = (newShortcuts: KeyboardShortcuts) => {
    setShortcuts(newShortcuts);
    saveKeyboardShortcuts(newShortcuts);
    setEditedId(null);
  };
  const hasVoice = useIsVoiceInputAvailable();
  // Generic, so that custom rows keep their narrower `id` type, which `setEditedId` and the update
  // in `onCommit` need.
  const find = <Row extends ShortcutRow>(rows: readonly Row[]) =>
    filterShortcuts(rows, query, isMac).filter((row) => hasVoice || !row.isForVoice);
  // Built from the current shortcuts, so the search finds newly recorded keys and no longer the
  // ones they replaced.
  const custom = find(createCustomShortcutRows(shortcuts));
  const application = find(applicationShortcutRows);

  return (
    <>
      <SectionHeader
        title="Keyboard shortcuts"
        description="Shortcuts work while Vostrel is focused and custom shortcuts are saved on this device."
      />
      <SearchInput
        ref={search}
        className="shortcut-search"
        placeholder="Search shortcuts"
        aria-label="Search keyboard shortcuts"
        value={query}
        onChange={(event) => setQuery(event.target.value)}
        onKeyDown={(event) => event.stopPropagation()}
      />
      {custom.length > 0 && (
        <SettingsBlock
          title="Custom shortcuts"
          description="Click the edit button, then press a new key combination."
          actions={
            <Button variant="outline" size="sm" onClick={() => take(DEFAULT_KEYBOARD_SHORTCUTS)}>
              Reset
            </Button>
          }
        >
          {custom.map((row) => (
            <ShortcutSetting
              key={row.id}
              row={row}
              isMac={isMac}
              editing={{
                isEditing: row.id === editedId,
                onEdit: () => setEditedId(row.id),
                // Replaces one binding and keeps the others. Recording Escape for `composer`
                // leaves `dictation` as it was.
                onCommit: (binding) => take({ ...shortcuts, [row.id]: binding }),
                onCancel: () => setEditedId(null),
              }}
            />
          ))}
        </SettingsBlock>
      )}
      {application.length > 0 && (
        <SettingsBlock
          title="Application shortcuts"
          description="Built-in shortcuts for common actions."
        >
          {application.map((row) => (
            <ShortcutSetting key={row.id} row={row} isMac={isMac} />
          ))}
        </SettingsBlock>
      )}
      {custom.length + application.length === 0 && (
        <EmptySection
          title="No shortcuts found"
          description={`No shortcuts match “${query.trim()}”. Try a different search.`}
          action={
            <Button
              variant="outline"
              size="sm"
              onClick={() => {
                setQuery('');
                // The clicked button disappears with the empty section, so the focus would be lost
                // without this.
                search.current?.focus();
              }}
            >
              Clear search
            </Button>
          }
        />
      )}
    </>
  );
}
