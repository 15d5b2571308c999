/*
 * Shows a button with the current model and opens a panel next to it for choosing another. The
 * open state and the button element live here, while the remaining props pass through unchanged to
 * `ModelPickerContent`, which gets a `close` callback to end the choice. The `field` variant
 * differs from the composer's: it hides the effort, opens downwards and takes its width from the
 * button. An empty catalog counts as "not known yet", so the button then reads "Model" without a
 * logo unless `triggerContent` replaces it.
 */
import { type ReactNode, useState } from 'react';
import { classNames, PickerPanel, ProviderLogo } from '../../kit';
import {
  findCatalogModel,
  modelLabel,
  modelProviderOf,
} from '../../services/cloud/credentials/model-selection';
import { describeReasoningEffort } from './effort-position';
import { type ModelPickerChoices, ModelPickerContent } from './model-picker-content';
import { DropdownChevron, SelectorTrigger } from './selector-trigger';
import './model-picker.css';

interface ModelPickerProps extends ModelPickerChoices {
  disabled?: boolean;
  disabledReason?: string;
  /**
   * Called when a click is about to open the panel, not when it closes it.
   */
  onOpen?(): void;
  /** Shown instead of the model's name. */
  triggerContent?: ReactNode;
  className?: string;
}

const PANEL_WIDTH = 240;
const FREE_PLAN_WIDTH = 320;
const LEAST_FIELD_WIDTH = 160;

/**
 * Makes the panel about half as wide as its field, but at least 160 pixels. A field of 481 pixels
 * gives 240, and one of 300 gives 149, which is raised to 160. Before the first click there is no
 * element, so 480 stands in and gives 239.
 */
const getFieldPanelWidth = (field: HTMLElement | null) =>
  Math.max(LEAST_FIELD_WIDTH, Math.floor(((field?.offsetWidth ?? 480) - 1) / 2));

export function ModelPicker({
  disabled = false,
  disabledReason,
  onOpen,
  triggerContent,
  className,
  ...choices
}: ModelPickerProps) {
  const { value, availableProviders, isFreePlan, variant = 'composer' } = choices;
  const [trigger, setTrigger] = useState<HTMLButtonElement | null>(null);
  const [isOpen, setOpen] = useState(false);
  // Closing during rendering means that a picker disabled while open doesn't reappear by itself
  // once it is enabled again.
  if (disabled && isOpen) setOpen(false);

  const isField = variant === 'field';
  const model = findCatalogModel(value, availableProviders);
  const effort = isField ? null : describeReasoningEffort(model, value.effort);
  // Whether the model's name is unknown, because the models aren't loaded yet or the service is unavailable.
  const isUnknown = availableProviders.model_catalog.length === 0;
  const name = isUnknown ? 'Model' : modelLabel(value, availableProviders);
  const composerWidth = isFreePlan ? FREE_PLAN_WIDTH : PANEL_WIDTH;
  return (
    <>
      <SelectorTrigger
        isOpen={isOpen}
        aria-haspopup="dialog"
        title={disabled ? 'Model is controlled by the host' : 'Select model'}
        className={classNames(isField && 'u-model-picker__field', className)}
        disabled={disabled}
        disabledReason={disabledReason}
        onClick={({ currentTarget }) => {
          // The panel is positioned against this element, so it is stored in the same update that
          // opens the panel.
          setTrigger(currentTarget);
          if (!isOpen) onOpen?.();
          setOpen(!isOpen);
        }}
      >
        {triggerContent ?? (
          <>
            {!isUnknown && (
              <ProviderLogo provider={modelProviderOf(value, availableProviders)} size={14} />
            )}
            <span className="u-prompt__selector-label">
              {isField && !model ? 'Select a model' : name}
            </span>
            {effort && <span className="u-prompt__effort">{effort.label}</span>}
          </>
        )}
        <DropdownChevron />
      </SelectorTrigger>
      <PickerPanel
        open={isOpen}
        onClose={() => setOpen(false)}
        referenceElement={trigger}
        placement={isField ? 'bottom-start' : 'top-end'}
        sideOffset={isField ? 4 : 8}
        minWidth={isField ? getFieldPanelWidth(trigger) : composerWidth}
        role="dialog"
        ariaLabel="Model and reasoning effort"
        className={classNames('u-model-picker', isFreePlan && !isField && 'u-model-picker--flat')}
      >
        <ModelPickerContent close={() => setOpen(false)} {...choices} />
      </PickerPanel>
    </>
  );
}
