import { type BannerAction, ErrorBanner, Switch } from '../../kit';
import { SectionHeader, SettingRow, SettingsBlock } from '../section-layout';
import type { ModelGroup } from './model-visibility';

export function ModelVisibilityList({
  groups,
  isSupported,
  isLocked,
  isSaving,
  error,
  retry,
  onToggle,
}: {
  groups: readonly ModelGroup[];
  /** Whether the service can store which models are enabled. */
  isSupported: boolean;
  /** Whether the switches are disabled, because no choice can be saved at the moment. */
  isLocked: boolean;
  isSaving: boolean;
  error: string | null;
  retry?: BannerAction;
  onToggle(modelId: string, isEnabled: boolean): void;
}) {
  return (
    <>
      <SectionHeader
        title="Models"
        description={
          isSupported
            ? 'Choose which models appear in the picker and Auto.'
            : 'Model choices need an updated Vostrel backend.'
        }
      />
      {error && <ErrorBanner title={error} action={retry} />}
      {groups.map(({ provider, heading, models }) => (
        <SettingsBlock key={provider} title={heading}>
          {models.map(({ id, label, help, isEnabled, isLast }) => {
            const controlId = `model-${id}`;
            return (
              <SettingRow
                key={id}
                title={<label htmlFor={controlId}>{label}</label>}
                description={help && <span id={`${controlId}-help`}>{help}</span>}
              >
                <Switch
                  id={controlId}
                  aria-describedby={help ? `${controlId}-help` : undefined}
                  checked={isEnabled}
                  disabled={isLocked || isLast}
                  // Uses `aria-disabled`, because with `disabled`, the switch would lose the focus while the choice is
                  // being saved.
                  aria-disabled={isSaving}
                  onCheckedChange={(value) => isSaving || onToggle(id, value)}
                />
              </SettingRow>
            );
          })}
        </SettingsBlock>
      ))}
    </>
  );
}
