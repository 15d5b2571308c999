import { isAbsolute, join, relative, resolve } from 'node:path';
import type { ToolCallContext } from './agent-tool';
import { findCommandProgram } from './command-environment';
import { isInside, ToolRefusal } from './contained-path';

type Arguments = Record<string, unknown>;

/** "ArrowUp" and "test_id" as they stand in the names of enum members. */
function memberWord(word: unknown): string {
  return String(word)
    .replace(/([a-z])([A-Z])/g, '$1_$2')
    .toUpperCase();
}

/** Arguments that agents give as a word, and the enum whose member the wire wants. */
const ENUM_ARGUMENTS: Record<string, string> = {
  button: 'BROWSER_MOUSE_BUTTON',
  key: 'BROWSER_PRESS_KEY',
  condition: 'BROWSER_WAIT_CONDITION',
  load_state: 'BROWSER_LOAD_STATE',
};

/** What the tools' descriptions promise for arguments left out, where the wire would read another value. */
const DEFAULTS: Record<string, Arguments> = {
  browser_open: { focus: true },
  browser_click: { button: 'left' },
};

/** Paths that an agent may have from before the chat got a folder of its own. */
const PATHS = ['cwd', 'command', 'env_file_path'];

function inFolder(
  path: unknown,
  { folder, project }: Pick<ToolCallContext, 'folder' | 'project'>,
): unknown {
  const isOld = typeof path === 'string' && isAbsolute(path) && isInside(project, path);
  return isOld && !isInside(folder, path) ? join(folder, relative(project, path)) : path;
}

/** The desktop takes whole paths; an agent names a program and its folder as for a command. */
function previewPlace({ cwd = '.', command }: Arguments, folder: string): Arguments {
  if (typeof cwd !== 'string' || typeof command !== 'string') return { cwd, command };
  const place = resolve(folder, cwd);
  const name = command.trim();
  if (/[/\\]/.test(name)) return { cwd: place, command: resolve(place, name) };
  const program = findCommandProgram(name);
  if (program) return { cwd: place, command: program };
  throw new ToolRefusal(
    `There is no program “${name}”. Put its arguments into “args”, and name one of the project's own by its path, such as "node_modules/.bin/vite".`,
  );
}

/** Whatever an agent does not call public is none of its business. */
const asSecrets = (vars: unknown): unknown =>
  Array.isArray(vars) ? vars.map((one) => ({ secret: true, ...one })) : vars;

/** An agent's arguments for a desktop tool in the form in which the desktop reads them. */
export function convertDesktopToolArguments(
  toolName: string,
  input: Arguments,
  use: Pick<ToolCallContext, 'chatId' | 'folder' | 'project'> & Partial<Pick<ToolCallContext, 'site'>>,
): Arguments {
  const { chatId: conversation_id, site } = use;
  const addressee = { conversation_id, project_path: use.folder || undefined, site };
  const args: Arguments = { ...DEFAULTS[toolName], ...input };
  if (toolName.startsWith('browser_')) {
    for (const [name, prefix] of Object.entries(ENUM_ARGUMENTS)) {
      if (args[name] !== undefined) args[name] = `${prefix}_${memberWord(args[name])}`;
    }
    const { locator_kind, locator_value, locator_name, exact, index, ...others } = args;
    if (locator_kind !== undefined || locator_value !== undefined) {
      others.locator = {
        kind: `BROWSER_LOCATOR_KIND_${memberWord(locator_kind ?? 'unspecified')}`,
        value: locator_value,
        name: locator_name,
        exact: exact ?? true,
        index,
      };
    }
    return { ...others, ...addressee };
  }
  if (use.folder) {
    for (const name of PATHS) if (name in args) args[name] = inFolder(args[name], use);
  }
  if (toolName === 'preview_configure' && use.folder) {
    Object.assign(args, previewPlace(args, use.folder));
  }
  if (toolName === 'request_env_values') args.vars = asSecrets(args.vars);
  // The last word on whom the call is for is never the model's.
  return { ...args, ...addressee };
}
