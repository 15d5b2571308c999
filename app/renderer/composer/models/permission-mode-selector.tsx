/*
 * Shows the current permission mode on a button and lists the modes in a menu. The selected mode
 * belongs to the parent: a click on an item closes the menu and reports the mode through
 * `onChange`, and the button changes when the parent passes a new `value`. While the parent
 * reports `isSaving`, the button is locked and shows a spinner instead of the chevron.
 */
import { Check, LoaderCircle } from 'lucide-react';
import { useState } from 'react';
import type { PermissionMode } from '../../../shared/permission-mode';
import { Icon, PickerItem, PickerPanel, ShortcutTooltip } from '../../kit';
import { permissionModeOptions } from './permission-mode-options';
import { DropdownChevron, SelectorTrigger } from './selector-trigger';

interface PermissionModeSelectorProps {
  value: PermissionMode;
  onChange(mode: PermissionMode): void;
  disabled?: boolean;
  /**
   * Explains why the button is disabled. While a mode is being saved, a fixed text about saving
   * takes precedence.
   */
  disabledReason?: string;
  isSaving?: boolean;
}

/** Lets the user choose what the agent may do without asking. */
export function PermissionModeSelector({
  value,
  onChange,
  disabled = false,
  disabledReason,
  isSaving = false,
}: PermissionModeSelectorProps) {
  const [trigger, setTrigger] = useState<HTMLButtonElement | null>(null);
  const [isOpen, setOpen] = useState(false);
  // Saving locks the button too, so that a second mode can't be picked before the first is stored.
  const isLocked = disabled || isSaving;
  // Resets the state while rendering, so the menu doesn't come back on its own when the lock ends.
  if (isLocked && isOpen) setOpen(false);
  const close = () => setOpen(false);
  const selectedOption = permissionModeOptions.find((option) => option.value === value);
  // This return has to stay below the `useState` calls, because React needs the same hooks in
  // every render.
  if (!selectedOption) return null;
  return (
    <>
      {/* Not a `title`: the browser would also show that when the button appears below a resting pointer, for
          example after the user has answered a question. */}
      <ShortcutTooltip label="Permissions">
        <SelectorTrigger
          isOpen={isOpen}
          aria-haspopup="menu"
          aria-description="Permissions"
          className={`u-prompt__selector-trigger--${value}`}
          disabled={isLocked}
          // Always pass a reason while disabled, because the button only keeps the focus if it has a `disabledReason`.
          disabledReason={isSaving ? 'Saving permissions mode' : disabledReason}
          onClick={({ currentTarget }) => {
            // Keeps the clicked button as the element that the panel is placed against; it is null
            // until the first click.
            setTrigger(currentTarget);
            setOpen(!isOpen);
          }}
        >
          <Icon icon={selectedOption.icon} />
          <span className="u-prompt__selector-label u-prompt__permissions">
            {selectedOption.label}
          </span>
          {isSaving ? (
            <Icon icon={LoaderCircle} size={12} className="is-spinning" />
          ) : (
            <DropdownChevron />
          )}
        </SelectorTrigger>
      </ShortcutTooltip>
      <PickerPanel
        open={isOpen}
        onClose={close}
        referenceElement={trigger}
        placement="top-start"
        minWidth={280}
        ariaLabel="Permissions"
      >
        <p className="u-picker-panel__heading" aria-hidden="true">
          Permissions
        </p>
        {permissionModeOptions.map((option) => (
          <PickerItem
            key={option.value}
            role="menuitemradio"
            aria-checked={option.value === value}
            icon={<Icon icon={option.icon} />}
            title={option.help}
            onClick={() => {
              // Closes first, whatever the parent does with the mode. Picking the mode that is
              // already active also calls `onChange`.
              close();
              onChange(option.value);
            }}
          >
            <span className="u-picker-item__text">
              {option.label}
              <small>{option.help}</small>
            </span>
            {option.value === value && <Icon icon={Check} size={14} />}
          </PickerItem>
        ))}
      </PickerPanel>
    </>
  );
}
