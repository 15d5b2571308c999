import { useEffect, useState } from 'react';
import { ErrorBanner } from '../kit';
import { ModelChangeNotice } from '../transcript/messages/transcript-notice';
import type { ChatAlert } from './chat-alerts';
import './chat-alert-list.css';

/** The delay before the alert about the starting agent runtime is shown. The runtime is usually ready sooner. */
const STATUS_DELAY_MS = 2000;

/**
 * Shows an alert. Information about the agent runtime appears after a delay, because the runtime is usually ready
 * before the delay ends.
 */
function ChatAlertItem({ alert }: { alert: ChatAlert }) {
  const [isDismissed, setDismissed] = useState(false);
  const { tone } = alert;
  const isUrgent = alert.id !== 'runtime-status' || tone !== 'info';
  const [mayShow, setMayShow] = useState(isUrgent);
  useEffect(() => {
    if (mayShow) return;
    const timer = setTimeout(() => setMayShow(true), STATUS_DELAY_MS);
    return () => clearTimeout(timer);
  }, [mayShow]);
  if (isDismissed || !mayShow) return null;
  if (alert.id === 'model-change') {
    const { modelLabel = alert.message, provider } = alert;
    return <ModelChangeNotice label={modelLabel} provider={provider} />;
  }
  const dismiss = () => {
    setDismissed(true);
    alert.onDismiss?.();
  };
  return (
    <ErrorBanner
      title={alert.message}
      tone={tone}
      alertId={alert.id}
      action={alert.action}
      secondaryAction={alert.secondaryAction}
      loading={alert.loading ?? tone !== 'error'}
      onDismiss={alert.dismissible === false ? undefined : dismiss}
    />
  );
}

/** Shows the alerts above the composer. A dismissed alert appears again if its message or tone changes. */
export function ChatAlertList({ alerts }: { alerts: readonly ChatAlert[] }) {
  if (alerts.length === 0) return null;
  return (
    <div className="u-chat-alert">
      {alerts.map((alert) => (
        <ChatAlertItem key={JSON.stringify([alert.id, alert.tone, alert.message])} alert={alert} />
      ))}
    </div>
  );
}
