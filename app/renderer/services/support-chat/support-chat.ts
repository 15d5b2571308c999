import type { AuthUser } from '../../../shared/channels/auth';
import { windowSettings } from '../session/window-settings';

type WidgetCommand = (...args: unknown[]) => void;

/** Until the widget's script is there, it keeps the calls for it. */
interface WaitingCommand extends WidgetCommand {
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
let hidden = 0;
let hasWarned = false;

const workspaceId = () =>
  (windowSettings.supportWidgetEnabled && windowSettings.supportWidgetId) || '';

export const isSupportChatEnabled = (): boolean => workspaceId() !== '';

function prepareCommand(): void {
  if (window.Intercom) return;
  const waiting: WaitingCommand = Object.assign((...args: unknown[]) => waiting.c(args), {
    q: [] as unknown[][],
    c: (args: unknown[]) => void waiting.q.push(args),
  });
  window.Intercom = waiting;
}

function loadScript(): void {
  if (document.getElementById(SCRIPT_ID)) return;
  const script = document.createElement('script');
  script.id = SCRIPT_ID;
  script.async = true;
  script.src = windowSettings.supportWidgetScriptUrl + encodeURIComponent(workspaceId());
  document.head.append(script);
}

const tell = (...args: unknown[]) => window.Intercom?.(...args);

export function bootSupportChat({ id, primary_email, display_name }: AuthUser): void {
  if (!isSupportChatEnabled()) {
    if (windowSettings.supportWidgetEnabled && !hasWarned) {
      hasWarned = true;
      console.warn('[support] The support widget is enabled, but its workspace id is missing.');
    }
    return;
  }
  prepareCommand();
  loadScript();
  if (bootedUser === id) return;
  if (bootedUser !== null) tell('shutdown');
  tell('boot', {
    app_id: workspaceId(),
    user_id: id,
    email: primary_email,
    name: display_name || primary_email,
    ...(hidden > 0 && { hide_default_launcher: true }),
  });
  bootedUser = id;
}

export function shutdownSupportChat(): void {
  if (bootedUser !== null) tell('shutdown');
  bootedUser = null;
}

export function showSupportChat(): void {
  if (bootedUser !== null) tell('show');
}

/** Keeps the widget's own button off the page until the answer is called. */
export function hideSupportLauncher(): () => void {
  const update = () => {
    if (bootedUser !== null) tell('update', { hide_default_launcher: hidden > 0 });
  };
  hidden += 1;
  update();
  let isHeld = true;
  return () => {
    if (!isHeld) return;
    isHeld = false;
    hidden -= 1;
    update();
  };
}
