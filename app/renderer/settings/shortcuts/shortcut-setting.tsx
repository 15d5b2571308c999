import { Pencil } from 'lucide-react';
import { useEffect, useRef } from 'react';
import type { KeyboardShortcutBinding } from '../../composer/shortcuts/keyboard-shortcuts';
import { IconButton } from '../../kit';
import { SettingRow } from '../section-layout';
import { ShortcutKeys } from './shortcut-keys';
import { ShortcutRecorder } from './shortcut-recorder';
import { getKeyCaps, type ShortcutRow } from './shortcut-rows';

/** The state and functions for changing a custom shortcut. Built-in shortcuts can't be changed. */
export interface ShortcutEditing {
  isEditing: boolean;
  onEdit(): void;
  onCommit(binding: KeyboardShortcutBinding): void;
  onCancel(): void;
}

/** Moves the focus to the edit button after recording, because the recorder has disappeared. */
function useFocusAfterRecording(isEditing: boolean) {
  const controls = useRef<HTMLSpanElement>(null);
  const wasEditing = useRef(isEditing);
  useEffect(() => {
    if (wasEditing.current && !isEditing && document.activeElement === document.body) {
      controls.current?.querySelector('button')?.focus();
    }
    wasEditing.current = isEditing;
  }, [isEditing]);
  return controls;
}

/** Shows a shortcut. If `editing` is given, the user can change it. */
export function ShortcutSetting({
  row: { label, description, binding },
  isMac,
  editing,
}: {
  row: ShortcutRow;
  isMac: boolean;
  editing?: ShortcutEditing;
}) {
  const controls = useFocusAfterRecording(editing?.isEditing === true);
  return (
    <SettingRow title={label} description={description}>
      <span ref={controls} className="shortcut-controls">
        {editing?.isEditing ? (
          <ShortcutRecorder label={label} isMac={isMac} {...editing} />
        ) : (
          <>
            <ShortcutKeys caps={getKeyCaps(binding, isMac)} />
            {editing && (
              <IconButton
                icon={Pencil}
                title={`Change ${label} shortcut`}
                onClick={editing.onEdit}
              />
            )}
          </>
        )}
      </span>
    </SettingRow>
  );
}
