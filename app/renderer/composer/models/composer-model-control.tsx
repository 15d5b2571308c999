import { WandSparkles } from 'lucide-react';
import { Icon, PickerItem } from '../../kit';
import type {
  ModelSelection,
  ProviderAvailability,
} from '../../services/cloud/credentials/model-selection';
import type { AutoRouteOption } from './auto-route-option';
import { ModelPicker } from './model-picker';
import './composer-model-control.css';

interface ComposerModelControlProps {
  selection: ModelSelection;
  availability: ProviderAvailability;
  onChange(selection: ModelSelection): void;
  onConnectProvider?(provider: string): void;
  onOpenBilling?(): void;
  isFreePlan?: boolean;
  disabled?: boolean;
  disabledReason?: string;
  /** Called when the list of models is opened, so that the user's credits can be loaded again. */
  onRefresh?(): void;
  autoRoute?: AutoRouteOption;
}

/** The picker's entry “Auto”, which lets the service choose the model for each prompt. */
function AutoModelOption({ option, close }: { option: AutoRouteOption; close(): void }) {
  const { classifierOptions } = option;
  // The classifier is the part of the service that judges each prompt, so that a suitable model can be chosen.
  const classifier = classifierOptions?.find(({ id }) => id === option.classifier);
  if (classifierOptions && !classifier) return null;
  const classifierProblem =
    classifier && !classifier.available
      ? classifier.detail || 'Classifier unavailable.'
      : undefined;
  const disabledReason = option.disabledReason ?? classifierProblem;
  return (
    <PickerItem
      role="button"
      icon={<Icon icon={WandSparkles} />}
      disabled={disabledReason !== undefined}
      disabledReason={disabledReason}
      selected={option.active}
      onClick={() => {
        option.onSelect(classifier?.id);
        close();
      }}
    >
      <span className="u-picker-item__text">Auto</span>
    </PickerItem>
  );
}

/**
 * Returns what the button shows instead of a model's name: “Auto”, or a placeholder until it is known whether Auto is
 * active.
 */
function triggerContentFor({ active, isAwaited, label }: AutoRouteOption) {
  if (isAwaited) return <span className="u-skeleton u-prompt__awaited-name" aria-hidden="true" />;
  if (!active) return undefined;
  return (
    <>
      <Icon icon={WandSparkles} size={14} />
      <span className="u-prompt__selector-label">{label}</span>
    </>
  );
}

/** Shows the model of a chat, and lets the user change it. */
export function ComposerModelControl({
  selection,
  availability,
  onChange,
  disabled = false,
  disabledReason,
  onRefresh,
  autoRoute,
  ...links
}: ComposerModelControlProps) {
  const isAuto = autoRoute?.active ?? false;
  const picker = {
    ...links,
    value: selection,
    availableProviders: availability,
    onChange,
    onEffortChange: autoRoute?.onEffortChange,
    onOpen: onRefresh,
    disabled,
    disabledReason,
    autoActive: isAuto,
    additionalModels:
      autoRoute && ((close: () => void) => <AutoModelOption option={autoRoute} close={close} />),
    triggerContent: autoRoute && triggerContentFor(autoRoute),
  };
  // Renders one picker for wide and one for narrow composers. The style sheet hides one of them.
  return (
    <>
      <ModelPicker {...picker} className="u-prompt__model--wide" selectionActive={!isAuto} />
      <ModelPicker {...picker} className="u-prompt__model--narrow" selectionActive={false} />
    </>
  );
}
