/*
 * Shows the section where users connect AI providers, either by signing in to an existing account
 * or with an API key. One form object holds the state of the keys, and both key rows work on it.
 * The sign-in controls get the callback for changed credentials directly, while the form reaches
 * it through a function that looks up the latest one. The readiness data decides what is offered
 * and which warnings appear at the end, and without it neither warning is shown.
 */
import { ArrowLeft } from 'lucide-react';
import { useState, useSyncExternalStore } from 'react';
import { createApiKeyForm } from '../../account/provider-keys/api-keys';
import { ErrorBanner, IconButton } from '../../kit';
import { useLatest } from '../../kit/use-latest';
import {
  canConnectChatGpt,
  formatConnectableProviders,
} from '../../services/cloud/credentials/provider-configuration';
import { SectionHeader, SettingsBlock } from '../section-layout';
import type { SettingsSectionProps } from '../settings-section';
import { CodexOAuthControl } from './codex-oauth-control';
import { OpenRouterOAuthControl } from './open-router-oauth-control';
import { ProviderKeyRow } from './provider-key-row';
import './providers.css';

/** Lets users connect their own accounts and API keys, which agents then use. */
export function ApiKeysSettings({
  isBillingEnabled,
  openSection,
  readiness,
  reconnectRequest,
  onCredentialStateChanged,
}: SettingsSectionProps) {
  // The form below outlives single renders, but the callback can be a different one on each
  // render. Calling the prop directly from the form would keep using the one from the first
  // render.
  const latest = useLatest({ onCredentialStateChanged });
  // Created once, so that the state of the form survives when the section renders again.
  const [keys] = useState(() => createApiKeyForm(() => latest().onCredentialStateChanged()));
  const state = useSyncExternalStore(keys.subscribe, keys.getSnapshot);
  // Both rows get the same form and the same snapshot, so they can't disagree about its state.
  const keyProps = { state, readiness, keys };
  return (
    <>
      <SectionHeader
        title="Bring your own AI"
        description={`Manage how Vostrel connects to AI. Use ${formatConnectableProviders(readiness)} without entering an API key, or connect another provider with your own key.`}
        leading={
          <IconButton
            icon={ArrowLeft}
            size={16}
            title={isBillingEnabled ? 'Back to Billing' : 'Back to Account'}
            onClick={() => openSection(isBillingEnabled ? 'billing' : 'account')}
          />
        }
      />
      <SettingsBlock
        title="Connect your AI provider"
        description="Connect an existing account without entering an API key."
      >
        <CodexOAuthControl
          isOffered={canConnectChatGpt(readiness)}
          onCredentialStateChanged={onCredentialStateChanged}
          reconnectRequest={reconnectRequest}
        />
        <OpenRouterOAuthControl onCredentialStateChanged={onCredentialStateChanged} />
      </SettingsBlock>
      <SettingsBlock
        title="Connect via API keys"
        description="Connect directly to another AI provider with your own key."
      >
        <ProviderKeyRow provider="anthropic" {...keyProps} />
        <ProviderKeyRow provider="openai" {...keyProps} />
      </SettingsBlock>
      {readiness?.has_saved_credentials && !readiness.onboarding_complete && (
        <ErrorBanner
          tone="warning"
          title="Saved provider credentials exist, but none are currently valid. Update at least one to continue."
        />
      )}
      {readiness?.conversation_ready && !readiness.coding_ready && (
        <ErrorBanner
          tone="warning"
          title="Chat is ready, but coding still needs either Claude/Codex credentials on this machine or an Anthropic/OpenAI/OpenRouter credential."
        />
      )}
    </>
  );
}
