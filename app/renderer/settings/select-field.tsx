/*
 * Renders a button with the chosen option, and a menu to choose another. The caller owns the
 * value: a click on an option closes the menu and calls `onChange`, but the button shows the new
 * choice only once `value` has changed. The component itself keeps just whether the menu is open
 * and which button it belongs to.
 */
import { Check, LoaderCircle } from 'lucide-react';
import { type ReactNode, useId, useState } from 'react';
import { DropdownChevron, SelectorTrigger } from '../composer/models/selector-trigger';
import { Icon, PickerItem, PickerPanel } from '../kit';

export interface SelectOption<Value extends string> {
  value: Value;
  label: string;
  icon?: ReactNode;
  help?: string;
}

interface SelectFieldProps<Value extends string> {
  /** The name of the menu. */
  menuLabel: string;
  /** Whether the menu shows `menuLabel` as a heading. */
  hasHeading?: boolean;
  value: Value;
  options: readonly SelectOption<Value>[];
  onChange(value: Value): void;
  /**
   * Passed on to the button. While `isSaving`, it is also the reason that lets the disabled button
   * keep the focus.
   */
  title?: string;
  disabled?: boolean;
  isSaving?: boolean;
  id?: string;
  'aria-labelledby'?: string;
}

/**
 * The menu's minimum width while the button doesn't exist yet or measures 0.
 */
const WIDTH = 240;

/** A field that opens a menu with a few options. */
export function SelectField<Value extends string>({
  menuLabel,
  hasHeading = false,
  value,
  options,
  onChange,
  disabled = false,
  isSaving = false,
  'aria-labelledby': label = '',
  ...trigger
}: SelectFieldProps<Value>) {
  const valueId = useId();
  // State instead of a ref, so that the panel is rendered again with the button as its reference
  // element.
  const [anchor, setAnchor] = useState<HTMLButtonElement | null>(null);
  const [isOpen, setOpen] = useState(false);
  const isLocked = disabled || isSaving;
  // Closes an open menu as soon as the field is locked, so that no option can be chosen while
  // saving. Setting state during rendering doesn't loop here, because `isOpen` is false in the
  // next pass.
  if (isLocked && isOpen) setOpen(false);
  // Undefined if `value` isn't among the options. The button then shows the raw value, and no
  // option is checked.
  const selectedOption = options.find((option) => option.value === value);
  return (
    <>
      <SelectorTrigger
        {...trigger}
        ref={setAnchor}
        isOpen={isOpen}
        aria-haspopup="menu"
        aria-labelledby={`${label} ${valueId}`}
        className="u-model-picker__field"
        disabled={isLocked}
        // If there is a reason, the button gets `aria-disabled` instead of `disabled`, so that it can keep the focus.
        disabledReason={isSaving ? trigger.title : undefined}
        onClick={() => setOpen(!isOpen)}
      >
        {selectedOption?.icon}
        <span id={valueId} className="u-prompt__selector-label">
          {selectedOption?.label ?? value}
        </span>
        {isSaving ? (
          <Icon icon={LoaderCircle} size={12} className="is-spinning" />
        ) : (
          <DropdownChevron />
        )}
      </SelectorTrigger>
      <PickerPanel
        open={isOpen}
        onClose={() => setOpen(false)}
        referenceElement={anchor}
        sideOffset={4}
        minWidth={anchor?.offsetWidth || WIDTH}
        ariaLabel={menuLabel}
      >
        {hasHeading && (
          <p className="u-picker-panel__heading" aria-hidden="true">
            {menuLabel}
          </p>
        )}
        {options.map((option) => (
          <PickerItem
            key={option.value}
            role="menuitemradio"
            aria-checked={option === selectedOption}
            icon={option.icon}
            title={option.help}
            onClick={() => {
              setOpen(false);
              // Also called if the user picks the option that is already selected.
              onChange(option.value);
            }}
          >
            <span className="u-picker-item__text">{option.label}</span>
            {option === selectedOption && <Icon icon={Check} size={14} />}
          </PickerItem>
        ))}
      </PickerPanel>
    </>
  );
}
