import { ToolResult } from 'vostrel-sidecar-runtime/proto/generated/vostrel/agent';
import { shortenMiddle, type ToolAnswer } from './agent-tool';
import { formatPageSnapshot } from './page-snapshot-text';

type Fields = Record<string, unknown>;

interface ResultContent extends Fields {
  success?: boolean;
  error?: string | { message?: string };
  state?: Fields & { logsTail?: string[] };
}

/** What the user reads of a failure, with what a preview's server printed last. */
function reasonOf({ error, state }: ResultContent): string | undefined {
  const message = typeof error === 'string' ? error : error?.message;
  return message && [message, ...(state?.logsTail ?? [])].join('\n');
}

/** Of the browser's state, what says something of its page. */
const PAGE = [
  'currentUrl',
  'title',
  'isLoading',
  'loadErrorCode',
  'loadErrorMessage',
  'viewportWidth',
  'viewportHeight',
];

/** What one agent was last told of each page: it is told again only where it has changed. */
export type LastPageDescriptions = Map<unknown, string>;

function browserText(content: ResultContent, isStatus: boolean, told: LastPageDescriptions): string {
  const { state = {}, finalUrl, error, ...others } = content;
  const page = Object.fromEntries(PAGE.flatMap((key) => (state[key] ? [[key, state[key]]] : [])));
  const text = JSON.stringify(page);
  const isNews = isStatus || told.get(state.tabId) !== text;
  told.set(state.tabId, text);
  return JSON.stringify({
    ...others,
    ...(finalUrl !== page.currentUrl && { finalUrl }),
    ...(isNews && Object.keys(page).length > 0 && { page }),
    ...(!others.success && { error }),
  });
}

/** The result of a desktop tool as the model reads it: its images apart, its bytes left out of the text. */
export function convertDesktopResult(
  result: ToolResult | undefined,
  told: LastPageDescriptions = new Map(),
): ToolAnswer {
  const outcome = result?.outcome;
  if (!result || !outcome) return { text: 'The desktop gave no result.', failed: true };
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
  // A plain default such as "success: false" is left out of the JSON form.
  const failed = 'success' in (Object.values(outcome)[1] ?? {}) && given?.success !== true;
  const content = { success: !failed, ...given };
  const text = outcome.$case.startsWith('browser')
    ? browserText(content, outcome.$case === 'browserStatus', told)
    : JSON.stringify(content);
  return {
    text: shortenMiddle(text),
    files,
    failed,
    ...(failed && given && { reason: reasonOf(given) }),
  };
}
