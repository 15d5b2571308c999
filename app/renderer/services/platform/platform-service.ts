/*
 * Gives components one object for working with files, git, previews and links, and forwards its
 * calls to the main process through `DesktopBridge`. For most operations, a function of the same
 * name on the global test driver takes precedence, then comes the bridge, and if neither has it,
 * the call ends in a failure result or an error. Both are looked up at call time, so the service
 * can be created before they exist. Reading files, subscriptions and git actions add their own
 * step to the plain call, such as decoding the answer or announcing a success.
 */
import { getErrorMessage } from '../../../../base/common/message-of';
import type { WireframePreviewBounds } from '../../../shared/channels/wireframe-preview';
import type { IpcResult } from '../../../shared/ipc-result';
import { FilePreviewError } from '../cloud/errors/file-preview-error';
import { decodeText } from '../decode-text';
import { showAlert } from '../show-alert';

type DesktopBridge = NonNullable<Window['DesktopBridge']>;

/** The return value of `getPlatform` in the desktop application. */
export const DESKTOP_PLATFORM = 'desktop';

const LINK_ERROR = 'The link could not be opened';
const RESTART_HINT = 'Restart Vostrel, then try again.';

/**
 * The names of the bridge's members that are functions returning a promise. Other members become
 * `never` and drop out of the union, so `operation` can't be given a nested group such as
 * `wireframePreview`.
 */
type Operation = {
  [Name in keyof DesktopBridge]: DesktopBridge[Name] extends (...args: never[]) => Promise<unknown>
    ? Name
    : never;
}[keyof DesktopBridge];

type Call = (...args: unknown[]) => unknown;

/** Reads `DesktopBridge` again for each call, because operations may be added to it later. */
const bridge = () => window.DesktopBridge;

function getDriverOperation(name: string): Call | undefined {
  const { __VOSTREL_E2E_PLATFORM__: driver } = window as {
    __VOSTREL_E2E_PLATFORM__?: Record<string, Call | undefined>;
  };
  // Binds the function because callers invoke it detached, and a driver may use `this`. Yields
  // `undefined` if there is no driver or it lacks this name, so that callers can fall back with
  // `??`.
  return driver?.[name]?.bind(driver);
}

/**
 * Lets a driver replace a function that `operation` didn't create. The driver is looked up at each
 * call, so it may be installed after this module has loaded. Its return value is passed on
 * unchanged, which means that a synchronous driver yields a plain value instead of a promise.
 */
const allowDriver = <Own>(name: string, own: Own): Own =>
  ((...args: unknown[]) => (getDriverOperation(name) ?? (own as Call))(...args)) as Own;

/**
 * Creates a function that calls an operation of the main process. If the operation isn't available, the function
 * returns a failure with the message `errorIfMissing`, or throws an error if there is no message.
 */
function operation<Name extends Operation>(
  name: Name,
  errorIfMissing?: string,
  extraFields: object = {},
): DesktopBridge[Name] {
  // Being async, it turns the result of a synchronous driver into a promise, and a thrown error
  // into a rejection.
  const call = async (...args: unknown[]) => {
    const available = getDriverOperation(name) ?? (bridge()?.[name] as Call | undefined);
    if (available) return available(...args);
    if (errorIfMissing === undefined)
      throw new Error(`Vostrel can’t run “${name}”. Restart Vostrel, then try again.`);
    // `extraFields` fills in what callers read from a failure of this operation, such as the empty
    // `observations` of `observeTaskPullRequests`.
    return { success: false, error: errorIfMissing, ...extraFields };
  };
  return call as DesktopBridge[Name];
}

/**
 * Does for the nested `wireframePreview` group what `operation` does for top-level members, but
 * doesn't consult the driver. The service therefore wraps these functions in `allowDriver`, under
 * their longer public names.
 */
function wireframes<Name extends keyof DesktopBridge['wireframePreview']>(name: Name) {
  const call = async (...args: unknown[]) => {
    const available = bridge()?.wireframePreview?.[name] as Call | undefined;
    return available
      ? available(...args)
      : { success: false, error: 'Wireframe preview API is not available.' };
  };
  return call as DesktopBridge['wireframePreview'][Name];
}

/**
 * A response can report success and still lack the expected content. It then has no error to
 * quote, so only the fallback is used. A real failure is handed over as well, which lets the error
 * carry details such as `code` and `retryable`.
 */
const failedRead = (answer: IpcResult, fallback: string) =>
  answer.success
    ? new FilePreviewError(fallback)
    : new FilePreviewError(answer.error || fallback, answer);

/**
 * `atob` returns one character per byte, with codes from 0 to 255, so each code is the byte
 * itself.
 */
const bytesFromBase64 = (text: string) =>
  Uint8Array.from(atob(text), (character) => character.charCodeAt(0));

async function readFileBytes(path: string): Promise<Uint8Array> {
  const answer = await operation('readProjectFileBytes')(path);
  if (!answer.success) throw failedRead(answer, 'Failed to read file bytes');
  // The content arrives either as a byte array or as base64 text, so both fields are checked at
  // run time.
  const { data, dataBase64 } = answer as { data?: unknown; dataBase64?: unknown };
  if (ArrayBuffer.isView(data)) {
    // A view may cover only part of a larger buffer. With an offset of 8 and a length of 3, just
    // those 3 bytes are taken, and `slice` copies them into a buffer of their own.
    return new Uint8Array(data.buffer, data.byteOffset, data.byteLength).slice();
  }
  if (typeof dataBase64 === 'string') return bytesFromBase64(dataBase64);
  throw new FilePreviewError('File preview returned no bytes');
}

async function statFile(path: string): Promise<{ size: number; modifiedAt: number }> {
  const answer = await operation('statProjectFile')(path);
  const { size, modifiedAt } = answer as { size?: unknown; modifiedAt?: unknown };
  // An answer without numeric `size` and `modifiedAt` counts as a failure even if it reports
  // success, so callers never receive undefined values.
  if (!answer.success || typeof size !== 'number' || typeof modifiedAt !== 'number') {
    throw failedRead(answer, 'Failed to inspect file');
  }
  return { size, modifiedAt };
}

/**
 * Returns a function that ends a subscription. Also accepts an object with `unsubscribe`, or `undefined`, because some
 * test doubles return one of these instead of a function.
 */
const getUnsubscribe = (watch: unknown): (() => void) =>
  typeof watch === 'function'
    ? (watch as () => void)
    : () => (watch as { unsubscribe?(): void } | undefined)?.unsubscribe?.();

/**
 * The service's methods of the same names wrap these three operations. None has a message for a
 * missing operation, so the call rejects in that case.
 */
const watchFile = operation('watchFile');
const subscribeGitActionView = operation('subscribeGitActionView');
const runGitAction = operation('runGitAction');

/** Opens a link in the user's browser, and shows an alert if that fails. */
async function openOutside(url: string): Promise<void> {
  // Becomes null if nothing was refused. An unsuccessful answer and a rejected promise both become
  // the text of the reason.
  const refusal = await Promise.resolve(bridge()?.openExternal(url)).then(
    (answer) => (answer?.success === false ? answer.error : null),
    getErrorMessage,
  );
  // Compares with null, so that a refusal with an empty reason is still shown.
  if (refusal !== null) showAlert(`${LINK_ERROR}\n\n${refusal}`);
}

/** The operations on this computer that components throughout the window use, mainly on files and git. */
export const platformService = {
  readFileBytes,
  readFile: allowDriver('readFile', async (path: string) => decodeText(await readFileBytes(path))),
  statFile,
  saveFileAs: operation('saveProjectFileAs'),
  openFileDefault: operation('openProjectFileDefault'),
  saveBytesAs: operation('saveBytesAs'),
  openBytesDefault: operation('openBytesDefault'),
  writeFile: operation('writeFile'),

  watchFile: async (...watched: Parameters<DesktopBridge['watchFile']>) =>
    getUnsubscribe(await watchFile(...watched)),
  // Unlike `watchFile`, doesn't fail if the operation is missing: the caller then gets a function
  // that does nothing. Listeners receive only the path, with `kind` set here.
  async watchProject(
    projectPath: string,
    onChange: (change: { kind: 'change'; path: string | null }) => void,
  ) {
    const watch = (getDriverOperation('watchProject') ?? bridge()?.watchProject) as
      | DesktopBridge['watchProject']
      | undefined;
    return getUnsubscribe(
      await watch?.(projectPath, ({ path }) => onChange({ kind: 'change', path })),
    );
  },
  subscribeGitActionView: async (...watched: Parameters<DesktopBridge['subscribeGitActionView']>) =>
    getUnsubscribe(await subscribeGitActionView(...watched)),

  openWireframePreview: allowDriver('openWireframePreview', wireframes('open')),
  setWireframePreviewBounds: allowDriver(
    'setWireframePreviewBounds',
    (previewId: string, bounds: WireframePreviewBounds) =>
      wireframes('setBounds')({ previewId, bounds }),
  ),
  closeWireframePreview: allowDriver('closeWireframePreview', wireframes('close')),

  // Returns the same value whether or not a bridge exists, so it can't tell the desktop
  // application from a browser.
  getPlatform: () => DESKTOP_PLATFORM,
  // Relies on the browser's own description only if the bridge names no platform. A value such as
  // `MacIntel` then matches, as case is ignored.
  isMac: () =>
    bridge()?.platform
      ? bridge()?.platform === 'darwin'
      : /mac/i.test(navigator.platform || navigator.userAgent),
  // Null covers a missing bridge, a failed request and an empty ID alike.
  async getSessionId(): Promise<string | null> {
    const answer = await bridge()?.session?.getId();
    return (answer?.success && answer.sessionId) || null;
  },
  // Returns nothing to wait for. Callers don't learn of a failure, which is shown to the user in
  // an alert.
  openExternal: (url: string): void => void openOutside(url),
  openFinderAtPath: operation(
    'openFinderAtPath',
    'This project folder is not available on this computer.',
  ),
  openTerminalAtPath: operation('openTerminalAtPath', 'Terminal API not available'),

  getGitDiff: operation('getGitDiff', 'Git diff API not available'),
  getGitDiffList: operation('getGitDiffList', 'Git diff list API not available'),
  getGitDiffFile: operation('getGitDiffFile', 'Git diff file API not available'),
  getGitDiffStatus: operation('getGitDiffStatus', 'Git diff status API not available'),
  stageFile: operation('stageFile', 'Stage API not available'),
  revertFile: operation('revertFile', 'Revert API not available'),
  initGit: operation('initGit', 'Git init API not available'),
  getGitContext: operation('getGitContext', 'Git context API not available'),
  listGitBranches: operation('listGitBranches', 'Git branch API not available'),
  switchGitBranch: operation('switchGitBranch', 'Git branch API not available'),
  moveConversationToWorktree: operation(
    'moveConversationToWorktree',
    `This chat can’t be moved to a worktree. ${RESTART_HINT}`,
  ),
  moveConversationToLocal: operation(
    'moveConversationToLocal',
    `This chat can’t be moved back to the project folder. ${RESTART_HINT}`,
  ),
  getGitBranchSummary: operation('getGitBranchSummary', 'Git summary API not available'),
  getUnmergedWork: operation('getUnmergedWork', 'Git summary API not available'),
  getGitActionViewSnapshot: operation('getGitActionViewSnapshot'),
  refreshGitActionView: operation('refreshGitActionView'),
  // Announces a successful action to the window before returning the answer. Listeners run
  // synchronously, so they have been called by the time the caller continues. An unsuccessful
  // answer is returned without an event, and the caller has to check `success`.
  async runGitAction(request: Parameters<DesktopBridge['runGitAction']>[0]) {
    const answer = await runGitAction(request);
    if (answer.success) {
      const detail = { source: 'git-action', operation: request.operation };
      window.dispatchEvent(new CustomEvent('vostrel:task-pr-reconcile-needed', { detail }));
    }
    return answer;
  },
  lookBeforePublish: operation('lookBeforePublish', `Publishing is not available. ${RESTART_HINT}`),
  publishCurrentWorkspace: operation(
    'publishCurrentWorkspace',
    `Publishing is not available. ${RESTART_HINT}`,
  ),
  observeTaskPullRequests: operation(
    'observeTaskPullRequests',
    'Local Pull Request observation is unavailable.',
    { code: 'sidecar_unavailable', observations: [] },
  ),
};

/**
 * Derived from the object, so a replacement given to `PlatformProvider` has to offer every member
 * with a matching signature.
 */
export type PlatformService = typeof platformService;
