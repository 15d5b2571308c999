/**
 * The longest name of a project's folder. The folder for the worktrees of its chats has the same name with a
 * suffix, and file names are limited to 255 bytes.
 */
const MAX_PROJECT_NAME_BYTES = 255 - '-vostrel-worktrees'.length;

const OUTER_SPACES = /^\p{Zs}+|\p{Zs}+$/gu;
const FORBIDDEN_CHARACTERS = /[/\\\p{Cc}\p{Cf}\p{Cs}]/u;
const REFUSED_ON_WINDOWS = /[<>:"|?*]|[. ]$|^(?:con|prn|aux|nul|com[1-9]|lpt[1-9])(?:\.|$)/i;

const trimmed = (name: string): string => name.normalize('NFC').replace(OUTER_SPACES, '');

/**
 * Replaces characters that cause problems in the path of a project. A colon separates the entries of PATH, so
 * `npm run` would find no programs. "#" and "?" end the path of a URL, so development servers would serve source
 * files without processing them.
 */
const replaceSeparators = (name: string): string => name.replace(/[:#?]/g, '_');

/** Returns the name of a project's folder: "My App" becomes "my_app". */
export const normalizeProjectFolderName = (name: string): string =>
  replaceSeparators(trimmed(name))
    .toLowerCase()
    .replace(/['’]/g, '')
    .replace(/\p{Zs}+/gu, '_')
    .normalize('NFC');

const isInvalid = (name: string, platform: string): boolean =>
  name.trim() === '' ||
  FORBIDDEN_CHARACTERS.test(name) ||
  /^\.+$/.test(name) ||
  new TextEncoder().encode(name).length > MAX_PROJECT_NAME_BYTES ||
  (platform === 'win32' && REFUSED_ON_WINDOWS.test(name));

/** Returns a message that explains why a project's name isn't allowed, or null if it is. */
export function projectFolderNameError(value: unknown, platform: string): string | null {
  const name = typeof value === 'string' ? replaceSeparators(trimmed(value)) : '';
  if (!name) return 'Project name is required.';
  return [name, normalizeProjectFolderName(name)].some((form) => isInvalid(form, platform))
    ? 'Choose a shorter name without path separators, control characters, or characters reserved by this operating system.'
    : null;
}
