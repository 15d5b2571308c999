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
  /** Before the models are shown. */
  onRefresh?(): void;
  autoRoute?: AutoRouteOption;
}

/** The entry that leaves the choice to the service, once for each way of choosing. */
function AutoModelOption({ option, close }: { option: AutoRouteOption; close(): void }) {
  const ways = option.classifierOptions?.filter(({ id }) => id === option.classifier) ?? [
    undefined,
  ];
  return ways.map((way) => {
    const disabledReason =
      option.disabledReason ??
      (way && !way.available ? way.detail || 'Classifier unavailable.' : undefined);
    return (
      <PickerItem
        key={way?.id ?? ''}
        role="button"
        icon={<Icon icon={WandSparkles} />}
        disabled={disabledReason !== undefined}
        disabledReason={disabledReason}
        selected={option.active}
        onClick={() => {
          option.onSelect(way?.id);
          close();
        }}
      >
        <span className="u-picker-item__text">Auto</span>
      </PickerItem>
    );
  });
}

/** In place of the model's name. */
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

/** Shows and changes the model of a chat. */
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
  // Each stands in for the other where the composer is narrow or wide.
  return (
    <>
      <ModelPicker {...picker} className="u-prompt__model--wide" selectionActive={!isAuto} />
      <ModelPicker {...picker} className="u-prompt__model--narrow" selectionActive={false} />
    </>
  );
}
