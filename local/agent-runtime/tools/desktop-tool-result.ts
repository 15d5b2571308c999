import { ToolResult } from 'vostrel-sidecar-runtime/proto/generated/vostrel/agent';
import { shortenMiddle, type ToolAnswer } from './agent-tool';
import { formatPageSnapshot } from './page-snapshot-text';

type Fields = Record<string, unknown>;

interface ResultContent extends Fields {
  success?: boolean;
  error?: string | { message?: string };
  state?: Fields & { logsTail?: string[] };
}

/** Returns the reason for a failure as the user reads it, including the last output of a preview's server. */
function reasonOf({ error, state }: ResultContent): string | undefined {
  const message = typeof error === 'string' ? error : error?.message;
  return message && [message, ...(state?.logsTail ?? [])].join('\n');
}

/** The properties of the browser's state that describe its page. */
const PAGE = [
  'currentUrl',
  'title',
  'isLoading',
  'loadErrorCode',
  'loadErrorMessage',
  'viewportWidth',
  'viewportHeight',
];

/** The last description of each tab's page that an agent has received. Only changes are described again. */
export type LastPageDescriptions = Map<unknown, string>;

function browserText(
  content: ResultContent,
  isStatus: boolean,
  toldPages: LastPageDescriptions,
): string {
  const { state = {}, finalUrl, error, ...others } = content;
  const page = Object.fromEntries(PAGE.flatMap((key) => (state[key] ? [[key, state[key]]] : [])));
  const text = JSON.stringify(page);
  const isNews = isStatus || toldPages.get(state.tabId) !== text;
  toldPages.set(state.tabId, text);
  return JSON.stringify({
    ...others,
    ...(finalUrl !== page.currentUrl && { finalUrl }),
    ...(isNews && Object.keys(page).length > 0 && { page }),
    ...(!others.success && { error }),
  });
}

/** Converts the result of a desktop tool for the model. Images are returned separately, and not as part of the text. */
export function convertDesktopResult(
  result: ToolResult | undefined,
  lastPages: LastPageDescriptions = new Map(),
): ToolAnswer {
  const outcome = result?.outcome;
  if (!result || !outcome) return { text: 'Vostrel returned no result.', failed: true };
  if (outcome.$case === 'failure') {
    return { text: `${outcome.failure.code}: ${outcome.failure.message}`, failed: true };
  }
  const files: ToolAnswer['files'] = [];
  let shown = result;
  if (outcome.$case === 'browserSnapshot') {
    const { imagePng, snapshotJson } = outcome.browserSnapshot;
    if (imagePng.length > 0) {
      files.push({ data: Buffer.from(imagePng).toString('base64'), mediaType: 'image/png' });
    }
    const page = formatPageSnapshot(snapshotJson);
    if (page !== null) return { text: shortenMiddle(page), files };
    const browserSnapshot = { ...outcome.browserSnapshot, imagePng: new Uint8Array() };
    shown = { ...result, outcome: { $case: 'browserSnapshot', browserSnapshot } };
  }
  const { toolCallId: _, ...members } = ToolResult.toJSON(shown) as Fields;
  const given = Object.values(members)[0] as ResultContent | undefined;
  // The result leaves out default values, so a missing `success` means false.
  const failed = 'success' in (Object.values(outcome)[1] ?? {}) && given?.success !== true;
  const content = { success: !failed, ...given };
  const text = outcome.$case.startsWith('browser')
    ? browserText(content, outcome.$case === 'browserStatus', lastPages)
    : JSON.stringify(content);
  return {
    text: shortenMiddle(text),
    files,
    failed,
    ...(failed && given && { reason: reasonOf(given) }),
  };
}
