import { isRecord } from '../../../../base/common/is-record';
import { extractShellScript, unwrapShellCommand } from './shell-command';

/** Parses the arguments of a tool call. Returns null if they aren't a JSON object. */
export function parseToolCallArguments(
  argumentsJson: string | undefined,
): Record<string, unknown> | null {
  if (!argumentsJson?.trim()) return null;
  try {
    const value: unknown = JSON.parse(argumentsJson);
    return isRecord(value) ? value : null;
  } catch {
    return null;
  }
}

export function commandFromArguments(text: string | undefined): string {
  const command = parseToolCallArguments(text)?.command;
  return typeof command === 'string' ? unwrapShellCommand(command).trim() : '';
}

const QUERY_FIELDS = ['query', 'pattern'];
const PATH_FIELDS = ['path', 'path_glob'];
const TARGET_FIELDS = [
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

/**
 * Finds the target of a tool call, such as a file, in the call's arguments. Used for failed calls that don't name their
 * target.
 */
export function describeToolCallTarget(argumentsJson: string | undefined): string {
  const values = parseToolCallArguments(argumentsJson) ?? {};
  const firstOf = (names: readonly string[]) =>
    names
      .map((name) => values[name])
      .filter((value) => typeof value === 'string')
      .map((value) => value.trim())
      .find(Boolean);
  const [query, path] = [firstOf(QUERY_FIELDS), firstOf(PATH_FIELDS)];
  return query && path ? `'${query}' in ${path}` : (firstOf(TARGET_FIELDS) ?? '');
}

const FILE = String.raw`('[^']+'|"[^"]+"|[^\s'"|;&<>-][^\s'"|;&<>]*)`;
const RANGE = String.raw`['"]?[\d,$]+p['"]?`;
const OPTION = String.raw`\s+(?:-[nc]\s*\d+|-(?![nc]\s*\d)\S+)`;
const READ_COMMANDS = [
  `^nl\\s+-ba\\s+${FILE}\\s*\\|\\s*sed\\s+-n\\s+${RANGE}$`,
  `(?:^|[;&|])\\s*(?:cat|head|tail)(?:${OPTION})*\\s+${FILE}$`,
  `(?:^|[\\s;&|])sed\\s+-n\\s+${RANGE}\\s+${FILE}$`,
].map((pattern) => new RegExp(pattern));

/** Returns the file that a shell command prints, if it prints a single one. */
function fileReadByCommand(command: string): string | undefined {
  const script = extractShellScript(command).trim();
  for (const pattern of READ_COMMANDS) {
    const file = pattern.exec(script)?.[1];
    if (file) return file.replace(/^(['"])(.*)\1$/, '$2');
  }
  return undefined;
}

/** Returns the path of the file that a tool call has read, if the call's arguments contain this path. */
export function findPathOfReadFile(toolArgumentsJson: string | undefined): string | undefined {
  const { file_path, command } = parseToolCallArguments(toolArgumentsJson) ?? {};
  if (typeof file_path === 'string') return file_path;
  return typeof command === 'string' ? fileReadByCommand(command) : undefined;
}

/** Returns the file that the call edited. Returns undefined if there are several. */
export function findPathOfEditedFile(toolArgumentsJson: string | undefined): string | undefined {
  const { file_path, file_paths, paths } = parseToolCallArguments(toolArgumentsJson) ?? {};
  if (Array.isArray(file_paths) || Array.isArray(paths)) return undefined;
  return typeof file_path === 'string' ? file_path : undefined;
}
