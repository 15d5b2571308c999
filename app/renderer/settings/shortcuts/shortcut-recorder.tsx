/*
 * Turns a key press in a read-only field into a shortcut binding. The field takes the focus when
 * it appears, and each press stays inside it until one makes a complete binding.
 */
import {
  type KeyboardShortcutBinding,
  shortcutFromKeyEvent,
} from '../../composer/shortcuts/keyboard-shortcuts';
import { Button, Input } from '../../kit';

/** Records the next key press, even if the keys are already a shortcut for something else. */
export function ShortcutRecorder({
  label,
  isMac,
  onCommit,
  onCancel,
}: {
  label: string;
  isMac: boolean;
  onCommit(binding: KeyboardShortcutBinding): void;
  onCancel(): void;
}) {
  return (
    <span className="shortcut-recorder">
      <Input
        autoFocus
        readOnly
        placeholder="press keys"
        aria-label={`Press keys for ${label}`}
        onKeyDown={(event) => {
          event.preventDefault();
          event.stopPropagation();
          // Modifiers pressed alone give no binding, so the recorder stays open until another key
          // follows.
          const binding = shortcutFromKeyEvent(event, isMac);
          if (binding) onCommit(binding);
        }}
      />
      <Button variant="ghost" size="sm" onClick={onCancel}>
        Cancel
      </Button>
    </span>
  );
}
