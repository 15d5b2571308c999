import { ToolResult } from 'vostrel-sidecar-runtime/proto/generated/vostrel/agent';
import type { BrowserSnapshotResult } from 'vostrel-sidecar-runtime/proto/generated/vostrel/tool_payloads/browser';
import { getRecordOrEmptyObject } from '../../../base/common/is-record';
import { type ToolAnswer, truncateMiddle } from './agent-tool';
import { formatPageSnapshot } from './page-snapshot-text';

type Fields = Record<string, unknown>;

interface ResultContent extends Fields {
  success?: boolean;
  error?: string | { message?: string };
  state?: Fields & { logsTail?: string[] };
}

/**
 * Returns the error message that is shown to the user. If a preview has failed, the message includes the last output of
 * its server.
 */
function getErrorMessageForUser({ error, state }: ResultContent): string | undefined {
  const message = typeof error === 'string' ? error : error?.message;
  return message && [message, ...(state?.logsTail ?? [])].join('\n');
}

const PAGE_PROPERTIES = [
  'currentUrl',
  'title',
  'isLoading',
  'loadErrorCode',
  'loadErrorMessage',
  'viewportWidth',
  'viewportHeight',
];

/**
 * The last description of each tab's page that the agent has received, by tab ID. The agent doesn't get the same
 * description again.
 */
export type SentPageDescriptions = Map<unknown, string>;

/** Formats the result of a browser tool. Describes the page only if the agent doesn't know this description yet. */
function formatBrowserResult(
  content: ResultContent,
  isStatus: boolean,
  lastPages: SentPageDescriptions,
): string {
  const { state = {}, finalUrl, error, ...others } = content;
  const page = Object.fromEntries(
    PAGE_PROPERTIES.flatMap((key) => (state[key] ? [[key, state[key]]] : [])),
  );
  const description = JSON.stringify(page);
  const hasChanged = lastPages.get(state.tabId) !== description;
  lastPages.set(state.tabId, description);
  const includesPage = Object.keys(page).length > 0 && (isStatus || hasChanged);
  return JSON.stringify({
    ...others,
    ...(finalUrl !== page.currentUrl && { finalUrl }),
    ...(includesPage && { page }),
    ...(!others.success && { error }),
  });
}

type Outcome = NonNullable<ToolResult['outcome']>;

/** Converts the outcome of a desktop tool to a JSON text for the model. */
function convertOutcome(outcome: Outcome, lastPages: SentPageDescriptions): ToolAnswer {
  const toolName = outcome.$case;
  const decodedResult = getRecordOrEmptyObject((outcome as Fields)[toolName]);
  const json = ToolResult.toJSON({ toolCallId: '', outcome }) as Record<string, ResultContent>;
  const jsonResult = json[toolName];
  // The call has failed if its result contains the property `success`, but the value isn't true. `jsonResult` omits the
  // property if the value is false, so this checks in `decodedResult` whether the property exists.
  const failed = 'success' in decodedResult && jsonResult?.success !== true;
  const content = { success: !failed, ...jsonResult };
  const text = toolName.startsWith('browser')
    ? formatBrowserResult(content, toolName === 'browserStatus', lastPages)
    : JSON.stringify(content);
  return {
    text: truncateMiddle(text),
    files: [],
    failed,
    ...(failed && jsonResult && { reason: getErrorMessageForUser(jsonResult) }),
  };
}

/** Converts a snapshot of a page to text. Returns the image of the page separately. */
function convertSnapshot(
  snapshot: BrowserSnapshotResult,
  lastPages: SentPageDescriptions,
): ToolAnswer {
  const files: ToolAnswer['files'] = [];
  if (snapshot.imagePng.length > 0) {
    const data = Buffer.from(snapshot.imagePng).toString('base64');
    files.push({ data, mediaType: 'image/png' });
  }
  const text = formatPageSnapshot(snapshot.snapshotJson);
  if (text !== null) return { text: truncateMiddle(text), files };
  // The snapshot has an unknown format, so the model gets it as JSON. The image is omitted, because it is in `files`.
  const browserSnapshot = { ...snapshot, imagePng: new Uint8Array() };
  return { ...convertOutcome({ $case: 'browserSnapshot', browserSnapshot }, lastPages), files };
}

/** Converts the result of a desktop tool for the model. */
export function convertDesktopToolResultForModel(
  result: ToolResult | undefined,
  pageDescriptionsAlreadySent: SentPageDescriptions = new Map(),
): ToolAnswer {
  const outcome = result?.outcome;
  if (!outcome)
    return { text: 'The tool returned no result. Check whether it worked.', failed: true };
  if (outcome.$case === 'failure') {
    return { text: `${outcome.failure.code}: ${outcome.failure.message}`, failed: true };
  }
  if (outcome.$case === 'browserSnapshot') {
    return convertSnapshot(outcome.browserSnapshot, pageDescriptionsAlreadySent);
  }
  return convertOutcome(outcome, pageDescriptionsAlreadySent);
}
