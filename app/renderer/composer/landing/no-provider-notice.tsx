/*
 * Shows a warning with a button that opens the API key settings. By default it suggests how to
 * connect a provider, depending on the current provider configuration. A usage notice replaces
 * both the title and this suggestion, and adds a button for refreshing the usage.
 */
import { useProviderConfig } from '../../account/use-provider-config';
import { Button, EmptyState } from '../../kit';
import { canConnectChatGpt } from '../../services/cloud/credentials/provider-configuration';

interface NoProviderNoticeProps {
  onNavigateToSettings(section: 'api-keys'): void;
  /**
   * If this is set, pass `onRefreshUsage` too, since the refresh button appears with the notice
   * even without a handler.
   */
  usageNotice?: { title: string; message: string } | null;
  onRefreshUsage?(): void;
  refreshing?: boolean;
}

/** Tells the user in an empty chat that no model is available. */
export function NoProviderNotice({
  onNavigateToSettings,
  usageNotice,
  onRefreshUsage,
  refreshing = false,
}: NoProviderNoticeProps) {
  const { readiness } = useProviderConfig();
  const account = canConnectChatGpt(readiness) ? 'Sign in with ChatGPT' : 'Connect OpenRouter';
  return (
    <EmptyState
      kind="generic-error"
      tone="warning"
      title={usageNotice?.title ?? 'No reasoning provider connected'}
      description={usageNotice?.message ?? `${account} or add an API key.`}
      actions={
        <>
          {usageNotice && (
            <Button variant="outline" disabled={refreshing} onClick={onRefreshUsage}>
              {refreshing ? 'Refreshing usage…' : 'Refresh usage'}
            </Button>
          )}
          <Button onClick={() => onNavigateToSettings('api-keys')}>Open Settings</Button>
        </>
      }
    />
  );
}
