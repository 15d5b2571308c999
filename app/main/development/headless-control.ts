import { createInterface } from 'node:readline';
import type { Readable, Writable } from 'node:stream';
import { z } from 'zod';
import type { Environment } from '../../../base/common/setting-names';
import type { ShellApplication, Unsubscribe } from '../../shell';
import type { WindowGetter } from '../window/send-to-renderer';
import { isHeadlessControlEnabled } from './switches';

const RESULT_PREFIX = 'VOSTREL_HEADLESS_OUTAGE_RESULT:';

interface Action {
  /** The bridge operation, as the page reaches it. */
  operation: string;
  /** Answers hold tokens and keys: only what is named here leaves the process. */
  reduce: (answer: unknown) => unknown;
}

const field = (answer: unknown, name: string) =>
  (answer as Record<string, unknown> | null | undefined)?.[name];
const whole = (answer: unknown) => answer;
const statusOnly = (answer: unknown) => ({ status: field(answer, 'status') });

const ACTIONS: Record<string, Action> = {
  bootstrap: { operation: 'auth.bootstrapSession', reduce: statusOnly },
  status: { operation: 'getStatus', reduce: whole },
  session: { operation: 'auth.getSession', reduce: statusOnly },
  device: { operation: 'getDeviceIdentity', reduce: whole },
  registerProject: { operation: 'registerProjectPath', reduce: whole },
  saveCredentials: {
    operation: 'credentials.saveApiKeys',
    reduce: (answer) => ({ success: field(answer, 'success') === true }),
  },
  submit: { operation: 'sidecar.submitPrompt', reduce: whole },
  cancel: { operation: 'sidecar.cancelConversation', reduce: whole },
};

const identified = z.object({ id: z.string().regex(/^[A-Za-z0-9-]{1,64}$/) });
const named = z.object({
  action: z.string().refine((name) => name === 'shutdown' || Object.hasOwn(ACTIONS, name)),
});
const argued = z.object({ args: z.array(z.json()).max(2) });

export interface HeadlessControlOptions {
  application: Pick<ShellApplication, 'isPackaged'>;
  getMainWindow: WindowGetter;
  requestShutdown?: () => void;
  env?: Environment;
  input?: Readable;
  output?: Writable;
}

/** Lets another program use the window's bridge, one JSON line for each request. */
export function setupHeadlessOutageControl({
  application,
  getMainWindow,
  requestShutdown = () => {},
  env = process.env,
  input = process.stdin,
  output = process.stdout,
}: HeadlessControlOptions): Unsubscribe | undefined {
  if (!isHeadlessControlEnabled(application, env)) return undefined;

  const reply = (record: { id: string; result?: unknown; error?: string }) =>
    output.write(`${RESULT_PREFIX}${JSON.stringify(record)}\n`);

  const call = async ({ operation, reduce }: Action, args: unknown[]) => {
    const window = getMainWindow();
    if (!window || window.isDestroyed() || !window.contents.isAlive()) {
      throw new Error('There is no window.');
    }
    if (window.contents.isLoadingMainFrame()) throw new Error('The window is loading.');
    const values = JSON.stringify(JSON.stringify(args));
    const script = `window.DesktopBridge.${operation}(...JSON.parse(${values}))`;
    return reduce(await window.contents.evaluate(script, { userGesture: true }));
  };

  const handle = async (line: string) => {
    let id = '';
    let action = '';
    try {
      const request: unknown = JSON.parse(line);
      id = identified.parse(request).id;
      action = named.parse(request).action;
      if (action === 'shutdown') {
        reply({ id, result: true });
        requestShutdown();
        return;
      }
      const known = ACTIONS[action];
      if (!known) throw new Error('Unknown action.');
      reply({ id, result: (await call(known, argued.parse(request).args)) ?? null });
    } catch {
      reply({ id, error: action ? `${action}_failed` : 'request_failed' });
    }
  };

  const lines = createInterface({ input });
  lines.on('line', (line) => void handle(line));
  return () => lines.close();
}
