/*
 * Shows the current model as a button that leads to the list of models, and below it a slider for
 * the reasoning effort. The slider works with positions in the model's list of efforts; a new
 * position is translated back into an effort and reported together with the rest of the selection.
 */
import { ChevronRight } from 'lucide-react';
import { Icon, PickerItem, ProviderLogo, Slider } from '../../kit';
import type {
  CatalogModel,
  ModelSelection,
} from '../../services/cloud/credentials/model-selection';
import { describeReasoningEffort } from './effort-position';

interface ModelEffortCardProps {
  provider: string;
  providerLabel: string;
  modelLabel: string;
  /** The model's entry in the catalog, or undefined if there is none. */
  model?: CatalogModel;
  value: ModelSelection;
  /**
   * Receives the complete selection, in which only the effort has been replaced.
   */
  onChange(selection: ModelSelection): void;
  /**
   * Absent in the free plan's view, where the list of models is already visible; the button is
   * then left out.
   */
  onChooseModel?(): void;
}

/** Shows the model of a chat, and lets the user change its reasoning effort. */
export function ModelEffortCard({
  provider,
  providerLabel,
  modelLabel,
  model,
  value,
  onChange,
  onChooseModel,
}: ModelEffortCardProps) {
  // Null without a catalog entry or efforts, which hides the slider. With low, medium and high,
  // choosing “high” gives index 2, which is also the slider's maximum.
  const step = describeReasoningEffort(model, value.effort);
  return (
    <>
      {onChooseModel && (
        <PickerItem
          role="button"
          icon={<ProviderLogo provider={provider} size={16} />}
          aria-label={`Change model. Current model: ${providerLabel} ${modelLabel}`}
          onClick={onChooseModel}
        >
          <span className="u-picker-item__text">
            <small>{providerLabel}</small> {modelLabel}
          </span>
          <Icon icon={ChevronRight} size={14} />
        </PickerItem>
      )}
      {step && (
        <div className="u-model-picker__effort">
          <div>
            <span>Reasoning effort</span>
            <strong>{step.spoken}</strong>
          </div>
          <Slider
            aria-label="Reasoning effort"
            aria-valuetext={step.spoken}
            value={step.index}
            max={step.efforts.length - 1}
            onValueChange={(index) => onChange({ ...value, effort: step.efforts[index] })}
          />
        </div>
      )}
    </>
  );
}
