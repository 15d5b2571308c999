import type { ChatInputProps } from './chat-input-props';
import { ComposerModelControl } from './models/composer-model-control';
import { PermissionModeSelector } from './models/permission-mode-selector';

/** What the next prompt runs with. A new key for each closes menus that are open. */

const HOST_AWAY = 'Connect the host before changing this setting.';
const HOSTS_CHOICE = 'Agents work on the host’s computer: only the host can change this.';

interface SettingProps extends ChatInputProps {
  isHostLocked: boolean;
}

const lockedReason = ({ isForHost }: ChatInputProps) => (isForHost ? HOSTS_CHOICE : HOST_AWAY);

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
      disabledReason={isHostLocked ? lockedReason(props) : undefined}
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
      disabledReason={isHostLocked ? lockedReason(props) : undefined}
      onRefresh={props.onManagedCreditsRefresh}
      autoRoute={props.localAutoRoute}
    />
  );
}
