/** A file name holds 255 bytes; the folder of the chats' worktrees has the project's name before its own ending. */
const MAX_PROJECT_NAME_BYTES = 255 - '-vostrel-worktrees'.length;

const OUTER_SPACES = /^\p{Zs}+|\p{Zs}+$/gu;
const NOT_WRITTEN = /[/\\\p{Cc}\p{Cf}\p{Cs}]/u;
const REFUSED_ON_WINDOWS = /[<>:"|?*]|[. ]$|^(?:con|prn|aux|nul|com[1-9]|lpt[1-9])(?:\.|$)/i;

const trimmed = (name: string): string => name.normalize('NFC').replace(OUTER_SPACES, '');

/**
 * A colon ends an entry of PATH: in such a folder `npm run` finds no program. The other two end the path
 * of an address: from there development servers hand out files as they lie on the disk.
 */
const withoutSeparators = (name: string): string => name.replace(/[:#?]/g, '_');

/** The folder that a project of this name gets: "My App" lies in "my_app". */
export const normalizeProjectFolderName = (name: string): string =>
  withoutSeparators(trimmed(name))
    .toLowerCase()
    .replace(/['’]/g, '')
    .replace(/\p{Zs}+/gu, '_')
    .normalize('NFC');

const isInvalid = (name: string, platform: string): boolean =>
  name.trim() === '' ||
  NOT_WRITTEN.test(name) ||
  /^\.+$/.test(name) ||
  new TextEncoder().encode(name).length > MAX_PROJECT_NAME_BYTES ||
  (platform === 'win32' && REFUSED_ON_WINDOWS.test(name));

/** What is wrong with a project's name, as a sentence; null when nothing is. */
export function projectFolderNameError(value: unknown, platform: string): string | null {
  const name = typeof value === 'string' ? withoutSeparators(trimmed(value)) : '';
  if (!name) return 'Project name is required.';
  return [name, normalizeProjectFolderName(name)].some((form) => isInvalid(form, platform))
    ? 'Choose a shorter name without path separators, control characters, or characters reserved by this operating system.'
    : null;
}
