/*
 * Lets another program run a fixed set of operations by writing JSON lines to the input, and
 * answers on the output. Each line is validated in stages, its operation is called in the page
 * through `window.DesktopBridge`, and the result is reduced before it is written. Lines don't wait
 * for earlier ones, so answers can arrive in a different order, and the `id` shows which request
 * they belong to.
 */
import { createInterface } from 'node:readline';
import type { Readable, Writable } from 'node:stream';
import { z } from 'zod';
import type { Environment } from '../../../base/common/setting-names';
import type { ShellApplication, Unsubscribe } from '../../shell';
import type { WindowGetter } from '../window/send-to-renderer';
import { isStdinControlEnabled } from './switches';

/**
 * Lets the reader tell answers apart from other text on the same output.
 */
const RESULT_PREFIX = 'VOSTREL_HEADLESS_OUTAGE_RESULT:';

interface Action {
  /** The path of the method in `window.DesktopBridge`, such as `auth.getSession`. */
  operation: string;
  /** Removes secrets, such as access tokens, from the result of the operation. */
  reduce: (answer: unknown) => unknown;
}

/**
 * Gives undefined for an answer of null or undefined instead of throwing.
 */
const field = (answer: unknown, name: string) =>
  (answer as Record<string, unknown> | null | undefined)?.[name];
const unchanged = (answer: unknown) => answer;
const statusOnly = (answer: unknown) => ({ status: field(answer, 'status') });

const ACTIONS: Record<string, Action> = {
  bootstrap: { operation: 'auth.bootstrapSession', reduce: statusOnly },
  status: { operation: 'getStatus', reduce: unchanged },
  session: { operation: 'auth.getSession', reduce: statusOnly },
  device: { operation: 'getDeviceIdentity', reduce: unchanged },
  registerProject: { operation: 'registerProjectPath', reduce: unchanged },
  saveCredentials: {
    operation: 'credentials.saveApiKeys',
    // Only a literal `true` counts as success, and no other field of the answer is passed on.
    reduce: (answer) => ({ success: field(answer, 'success') === true }),
  },
  submit: { operation: 'sidecar.submitPrompt', reduce: unchanged },
  cancel: { operation: 'sidecar.cancelConversation', reduce: unchanged },
};

/**
 * The request is checked by three schemas in turn, so that an error in a later part can still be
 * answered with the ID and action already read.
 */
const requestWithId = z.object({ id: z.string().regex(/^[A-Za-z0-9-]{1,64}$/) });
/**
 * `Object.hasOwn` excludes inherited names such as `constructor`, which a plain lookup in
 * `ACTIONS` would find.
 */
const requestWithAction = z.object({
  action: z.string().refine((name) => name === 'shutdown' || Object.hasOwn(ACTIONS, name)),
});
const requestWithArguments = z.object({ args: z.array(z.json()).max(2) });

export interface HeadlessControlOptions {
  application: Pick<ShellApplication, 'isPackaged'>;
  getMainWindow: WindowGetter;
  requestShutdown?: () => void;
  env?: Environment;
  input?: Readable;
  output?: Writable;
}

export function setupHeadlessOutageControl({
  application,
  getMainWindow,
  requestShutdown = () => {},
  env = process.env,
  input = process.stdin,
  output = process.stdout,
}: HeadlessControlOptions): Unsubscribe | undefined {
  if (!isStdinControlEnabled(application, env)) return undefined;

  const reply = (record: { id: string; result?: unknown; error?: string }) =>
    output.write(`${RESULT_PREFIX}${JSON.stringify(record)}\n`);

  const call = async ({ operation, reduce }: Action, args: unknown[]) => {
    const window = getMainWindow();
    if (!window || window.isDestroyed() || !window.contents.isAlive()) {
      throw new Error('Vostrel has no open window.');
    }
    if (window.contents.isLoadingMainFrame())
      throw new Error('Vostrel’s window is still loading. Try again later.');
    // The inner call turns the arguments into JSON, and the outer one turns that text into a
    // string literal for the script. Quotes in an argument therefore can't end the literal, and
    // the page parses the text back into an array.
    const values = JSON.stringify(JSON.stringify(args));
    const script = `window.DesktopBridge.${operation}(...JSON.parse(${values}))`;
    return reduce(await window.contents.evaluate(script, { userGesture: true }));
  };

  const handle = async (line: string) => {
    let id = '';
    let action = '';
    try {
      const request: unknown = JSON.parse(line);
      id = requestWithId.parse(request).id;
      action = requestWithAction.parse(request).action;
      if (action === 'shutdown') {
        // The answer is written before the shutdown is requested, so that it isn't lost when the
        // application ends.
        reply({ id, result: true });
        requestShutdown();
        return;
      }
      const knownAction = ACTIONS[action];
      if (!knownAction) throw new Error('Unknown action.');
      // JSON omits undefined fields, so an operation without a result is answered with `null`.
      reply({
        id,
        result: (await call(knownAction, requestWithArguments.parse(request).args)) ?? null,
      });
    } catch {
      // The reply names only the action that failed; the error's message isn't passed on.
      reply({ id, error: action ? `${action}_failed` : 'request_failed' });
    }
  };

  const lines = createInterface({ input });
  lines.on('line', (line) => void handle(line));
  return () => lines.close();
}
