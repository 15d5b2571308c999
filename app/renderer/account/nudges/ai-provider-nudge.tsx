/*
 * Suggests two ways to use an AI provider in a sidebar card: the embedded key field handles an API
 * key by itself, while the link passes control to the parent through `onConnect`. The card keeps
 * no state of its own, so the parent decides when it appears and disappears.
 */
import { KeyRound } from 'lucide-react';
import { Button, ClaudeLogo, Icon, OpenAILogo, OpenRouterLogo } from '../../kit';
import { formatConnectableProviders } from '../../services/cloud/credentials/provider-configuration';
import { useProviderConfig } from '../use-provider-config';
import { ProviderKeyField } from './provider-key-field';
import { SidebarNudgeCard } from './sidebar-nudge-card';

const LOGO_SIZE = 18;

export function AiProviderNudge({
  onConnect,
  onDismiss,
}: {
  onConnect(): void;
  onDismiss(): void;
}) {
  // The text is used in both the sentence and the link, so they name the same providers. The logos
  // don't depend on it.
  const accounts = formatConnectableProviders(useProviderConfig().readiness);
  return (
    <SidebarNudgeCard
      className="ai-credits-nudge"
      label="Use an AI provider"
      dismissLabel="Dismiss AI provider suggestion"
      onDismiss={onDismiss}
    >
      <span className="sidebar-nudge-card__art" aria-hidden="true">
        <ClaudeLogo size={LOGO_SIZE} />
        <OpenAILogo size={LOGO_SIZE} />
        <OpenRouterLogo size={LOGO_SIZE} />
        <Icon icon={KeyRound} size={LOGO_SIZE} />
      </span>
      <h2>Use an AI provider</h2>
      <p>
        Connect a paid {accounts} plan, or add an API key, to make that provider available in
        Vostrel.
      </p>
      <ProviderKeyField />
      <Button variant="link" size="sm" onClick={onConnect}>
        Connect {accounts}
      </Button>
    </SidebarNudgeCard>
  );
}
