import type { AuthUser } from '../../../shared/channels/auth';
import { windowSettings } from '../session/window-settings';

type WidgetCommand = (...args: unknown[]) => void;

/**
 * A placeholder for the support chat's function until its script has loaded. It stores all calls in `q`, where the
 * script expects them.
 */
interface QueuingCommand extends WidgetCommand {
  q: unknown[][];
  c(args: unknown[]): void;
}

declare global {
  interface Window {
    Intercom?: WidgetCommand;
  }
}

const SCRIPT_ID = 'intercom-messenger-script';

let bootedUser: string | null = null;
let hideRequests = 0;
let hasWarned = false;

const workspaceId = () =>
  (windowSettings.supportWidgetEnabled && windowSettings.supportWidgetId) || '';

export const isSupportChatEnabled = (): boolean => workspaceId() !== '';

function createCommandQueue(): void {
  if (window.Intercom) return;
  const queue: QueuingCommand = Object.assign((...args: unknown[]) => queue.c(args), {
    q: [] as unknown[][],
    c: (args: unknown[]) => void queue.q.push(args),
  });
  window.Intercom = queue;
}

function loadScript(): void {
  if (document.getElementById(SCRIPT_ID)) return;
  const script = document.createElement('script');
  script.id = SCRIPT_ID;
  script.async = true;
  script.src = windowSettings.supportWidgetScriptUrl + encodeURIComponent(workspaceId());
  document.head.append(script);
}

const sendToWidget = (...args: unknown[]) => window.Intercom?.(...args);

/**
 * Starts the support chat for the signed-in user, if the chat is enabled. Does nothing if it already runs for this
 * user.
 */
export function bootSupportChat({ id, primary_email, display_name }: AuthUser): void {
  if (!isSupportChatEnabled()) {
    if (windowSettings.supportWidgetEnabled && !hasWarned) {
      hasWarned = true;
      console.warn('[support] The support widget is enabled, but its workspace id is missing.');
    }
    return;
  }
  createCommandQueue();
  loadScript();
  if (bootedUser === id) return;
  if (bootedUser !== null) sendToWidget('shutdown');
  sendToWidget('boot', {
    app_id: workspaceId(),
    user_id: id,
    email: primary_email,
    name: display_name || primary_email,
    ...(hideRequests > 0 && { hide_default_launcher: true }),
  });
  bootedUser = id;
}

export function shutdownSupportChat(): void {
  if (bootedUser !== null) sendToWidget('shutdown');
  bootedUser = null;
}

export function showSupportChat(): void {
  if (bootedUser !== null) sendToWidget('show');
}

/**
 * Hides the support chat's own button until the returned function is called. Several components can do so at the same
 * time.
 */
export function hideSupportLauncher(): () => void {
  const update = () => {
    if (bootedUser !== null) sendToWidget('update', { hide_default_launcher: hideRequests > 0 });
  };
  hideRequests += 1;
  update();
  let isHidden = true;
  return () => {
    if (!isHidden) return;
    isHidden = false;
    hideRequests -= 1;
    update();
  };
}
