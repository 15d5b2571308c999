import { useId, useRef, useState } from 'react';
import { type BannerAction, ErrorBanner } from '../../kit';
import type { SettingsSectionLink } from '../../screen-interfaces';
import { CopyButton } from '../copy-button';
import { MarkdownContent } from '../markdown/markdown-content';
import type { AssistantErrorInfo } from './assistant-error';
import {
  type AssistantErrorAction,
  assistantErrorCopy,
  getAssistantErrorSeverity,
} from './assistant-error-copy';
import './assistant-error-card.css';

/**
 * The buttons of an error card that open a settings page. If several apply, the first one becomes the primary button.
 */
const SETTINGS_ACTIONS: readonly {
  action: AssistantErrorAction;
  label: string;
  section: SettingsSectionLink;
}[] = [
  { action: 'reconnect_chatgpt', label: 'Reconnect ChatGPT', section: 'chatgpt-reconnect' },
  { action: 'open_billing', label: 'View billing', section: 'billing' },
  { action: 'open_provider_settings', label: 'Provider settings', section: 'api-keys' },
  { action: 'open_settings', label: 'Add API key', section: 'api-keys' },
];

type Retry = () => Promise<unknown>;

/** Runs one retry at a time, also after a double click. `onRetry` reports its errors itself. */
function useRetry(onRetry: Retry | undefined) {
  const [isRetrying, setIsRetrying] = useState(false);
  const isRunning = useRef(false);
  async function retry() {
    if (isRunning.current || !onRetry) return;
    isRunning.current = true;
    setIsRetrying(true);
    try {
      await onRetry();
    } catch {
      // Ignores the error. The button is enabled again below, so that the user can try again.
    } finally {
      isRunning.current = false;
      setIsRetrying(false);
    }
  }
  return { isRetrying, retry };
}

function ErrorDetails({ id, info }: { id: string; info: AssistantErrorInfo }) {
  const { rawMessage, details } = info;
  return (
    <div id={id} className="assistant-error-card__details">
      {rawMessage && (
        <div className="assistant-error-card__raw">
          <MarkdownContent content={rawMessage} size="xs" />
        </div>
      )}
      <CopyButton
        text={[rawMessage, details].filter(Boolean).join('\n\n')}
        label="Copy technical details"
        copiedLabel="Copied technical details"
        className="assistant-error-card__copy"
      />
      {details && <pre>{details}</pre>}
    </div>
  );
}

interface AssistantErrorCardProps {
  parsed: AssistantErrorInfo;
  onOpenSettings?: (section: SettingsSectionLink) => void;
  onRetry?: Retry;
  /** Lets the user edit the prompt. This is only offered if a retry would fail again. */
  onEdit?(): void;
  onDismiss?(): void;
}

/** Explains why a turn failed, and offers buttons that can solve the problem. */
export function AssistantErrorCard({
  parsed,
  onOpenSettings,
  onRetry,
  onEdit,
  onDismiss,
}: AssistantErrorCardProps) {
  const [isOpen, setIsOpen] = useState(false);
  const detailsId = useId();
  const { isRetrying, retry } = useRetry(onRetry);
  const { title, description, actions } = assistantErrorCopy(parsed);

  const buttons: BannerAction[] = [];
  for (const { action, label, section } of SETTINGS_ACTIONS) {
    if (!onOpenSettings || !actions.includes(action)) continue;
    buttons.push({ label, onClick: () => onOpenSettings(section) });
  }
  if (onRetry && actions.includes('retry')) {
    buttons.push({
      label: isRetrying ? 'Retrying…' : 'Retry',
      disabled: isRetrying,
      onClick: () => void retry(),
    });
  }
  if (onEdit) buttons.push({ label: 'Edit', onClick: onEdit });
  const [primary, secondary] = buttons;
  // Whether to show the details. They are hidden if they would only repeat the description.
  const hasDetails = Boolean(
    parsed.details || (parsed.rawMessage && parsed.rawMessage !== description),
  );

  return (
    <ErrorBanner
      className="assistant-error-card"
      title={title}
      description={description}
      tone={getAssistantErrorSeverity(parsed)}
      loading={isRetrying}
      onDismiss={onDismiss}
      action={primary && { ...primary, variant: 'primary', size: 'sm' }}
      secondaryAction={secondary && { ...secondary, variant: 'secondary', size: 'sm' }}
      disclosureAction={
        hasDetails
          ? {
              label: isOpen ? 'Hide details' : 'Technical details',
              onClick: () => setIsOpen((open) => !open),
              expanded: isOpen,
              controls: detailsId,
            }
          : undefined
      }
    >
      {hasDetails && <ErrorDetails id={detailsId} info={parsed} />}
    </ErrorBanner>
  );
}
