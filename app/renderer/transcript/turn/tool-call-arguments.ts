import { isRecord } from '../../../../base/common/is-record';
import { shellScript, unwrapShellCommand } from './shell-command';

/** What a call was given; null for a text that is no record. */
export function toolCallArguments(text: string | undefined): Record<string, unknown> | null {
  if (!text?.trim()) return null;
  try {
    const value: unknown = JSON.parse(text);
    return isRecord(value) ? value : null;
  } catch {
    return null;
  }
}

export function commandFromArguments(text: string | undefined): string {
  const command = toolCallArguments(text)?.command;
  return typeof command === 'string' ? unwrapShellCommand(command).trim() : '';
}

const SEARCHED = ['query', 'pattern'];
const PLACES = ['path', 'path_glob'];
const MEANINGFUL = [
  'command',
  'query',
  'pattern',
  'file_path',
  'path',
  'path_glob',
  'glob',
  'question',
  'prompt',
];

/** What the call worked on, where it does not say so itself. */
export function targetFromArguments(text: string | undefined): string {
  const values = toolCallArguments(text) ?? {};
  const firstOf = (names: readonly string[]) =>
    names
      .map((name) => values[name])
      .filter((value) => typeof value === 'string')
      .map((value) => value.trim())
      .find(Boolean);
  const [query, path] = [firstOf(SEARCHED), firstOf(PLACES)];
  return query && path ? `'${query}' in ${path}` : (firstOf(MEANINGFUL) ?? '');
}

const FILE = String.raw`('[^']+'|"[^"]+"|[^\s'"|;&<>-][^\s'"|;&<>]*)`;
const RANGE = String.raw`['"]?[\d,$]+p['"]?`;
const OPTION = String.raw`\s+(?:-[nc]\s*\d+|-(?![nc]\s*\d)\S+)`;
const READING = [
  `^nl\\s+-ba\\s+${FILE}\\s*\\|\\s*sed\\s+-n\\s+${RANGE}$`,
  `(?:^|[;&|])\\s*(?:cat|head|tail)(?:${OPTION})*\\s+${FILE}$`,
  `(?:^|[\\s;&|])sed\\s+-n\\s+${RANGE}\\s+${FILE}$`,
].map((pattern) => new RegExp(pattern));

/** The one file that a shell command shows. */
function fileReadByCommand(command: string): string | undefined {
  const script = shellScript(command).trim();
  for (const pattern of READING) {
    const file = pattern.exec(script)?.[1];
    if (file) return file.replace(/^(['"])(.*)\1$/, '$2');
  }
  return undefined;
}

/** The file that the call has read, as far as its arguments tell. */
export function readFileOf(text: string | undefined): string | undefined {
  const { file_path, command } = toolCallArguments(text) ?? {};
  if (typeof file_path === 'string') return file_path;
  return typeof command === 'string' ? fileReadByCommand(command) : undefined;
}

/** The file that the call has changed; none where it was given several. */
export function editedFileOf(text: string | undefined): string | undefined {
  const { file_path, file_paths, paths } = toolCallArguments(text) ?? {};
  if (Array.isArray(file_paths) || Array.isArray(paths)) return undefined;
  return typeof file_path === 'string' ? file_path : undefined;
}
