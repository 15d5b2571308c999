/*
 * Renders the permission mode and the model as settings of the composer. Both work alike: they
 * render nothing unless the current value and a change handler are given, and a locked setting
 * stays visible but disabled, with a reason that depends on `isForHost`.
 */
import type { ChatInputProps } from './chat-input-props';
import { ComposerModelControl } from './models/composer-model-control';
import { PermissionModeSelector } from './models/permission-mode-selector';

const HOST_DISCONNECTED = 'Connect the host before changing this setting.';
const ONLY_HOST_MAY_CHANGE =
  'Agents work on the host’s computer, so only the host can change this.';

/**
 * The caller decides on `isLocked`; the components only separate it from the chat input props.
 */
interface SettingProps extends ChatInputProps {
  isLocked: boolean;
}

/**
 * Asked only while a setting is locked. It tells apart a setting reserved for the host from one
 * that needs a connection first.
 */
const getLockedReason = ({ isForHost }: ChatInputProps) =>
  isForHost ? ONLY_HOST_MAY_CHANGE : HOST_DISCONNECTED;

export function PermissionModeSetting({ isLocked, ...props }: SettingProps) {
  const { permissionMode, onPermissionModeChange } = props;
  // Besides hiding the setting, this check narrows the optional props, so the selector gets a
  // definite value and handler.
  if (!permissionMode || !onPermissionModeChange) return null;
  return (
    <PermissionModeSelector
      // Remounts the menu when the setting is locked or unlocked, so that an open menu closes.
      key={String(isLocked)}
      value={permissionMode}
      onChange={onPermissionModeChange}
      isSaving={props.isPermissionModeSaving}
      disabled={isLocked}
      disabledReason={isLocked ? getLockedReason(props) : undefined}
    />
  );
}

export function ModelSetting({ isLocked, ...props }: SettingProps) {
  const { modelSelection, availableProviders, onModelChange } = props;
  // The list of providers is required as well, since the control needs it to show what is
  // available.
  if (!modelSelection || !availableProviders || !onModelChange) return null;
  return (
    <ComposerModelControl
      // Changes the React key when the setting is locked or unlocked, which closes an open menu.
      key={String(isLocked)}
      selection={modelSelection}
      availability={availableProviders}
      onChange={onModelChange}
      onConnectProvider={props.onConnectProvider}
      onOpenBilling={props.onOpenBilling}
      isFreePlan={props.isFreePlan}
      disabled={isLocked}
      disabledReason={isLocked ? getLockedReason(props) : undefined}
      onRefresh={props.onManagedCreditsRefresh}
      autoRoute={props.localAutoRoute}
    />
  );
}
