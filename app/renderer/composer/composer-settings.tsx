import type { ChatInputProps } from './chat-input-props';
import { ComposerModelControl } from './models/composer-model-control';
import { PermissionModeSelector } from './models/permission-mode-selector';

/** What the next prompt runs with. A new key for each closes menus that are open. */

interface SettingProps extends ChatInputProps {
  isHostLocked: boolean;
}

export function ComposerPermissions({ isHostLocked, ...props }: SettingProps) {
  const { permissionMode, onPermissionModeChange } = props;
  if (!permissionMode || !onPermissionModeChange) return null;
  return (
    <PermissionModeSelector
      key={String(isHostLocked)}
      value={permissionMode}
      onChange={onPermissionModeChange}
      isSaving={props.isPermissionModeSaving}
      disabled={isHostLocked}
      disabledReason={isHostLocked ? 'Connect the host before changing this setting.' : undefined}
    />
  );
}

export function ComposerModel({ isHostLocked, ...props }: SettingProps) {
  const { modelSelection, availableProviders, onModelChange } = props;
  if (!modelSelection || !availableProviders || !onModelChange) return null;
  return (
    <ComposerModelControl
      key={String(isHostLocked)}
      selection={modelSelection}
      availability={availableProviders}
      onChange={onModelChange}
      onConnectProvider={props.onConnectProvider}
      onOpenBilling={props.onOpenBilling}
      isFreePlan={props.isFreePlan}
      disabled={isHostLocked}
      hostDisabled={isHostLocked}
      onRefresh={props.onManagedCreditsRefresh}
      autoRoute={props.localAutoRoute}
    />
  );
}
