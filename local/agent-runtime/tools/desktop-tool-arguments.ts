import { isAbsolute, join, relative, resolve } from 'node:path';
import type { ToolCallContext } from './agent-tool';
import { findProgramInPath } from './command-environment';
import { isPathInside, ToolRefusal } from './contained-path';

type Arguments = Record<string, unknown>;

function toUpperSnakeCase(word: unknown): string {
  return String(word)
    .replace(/([a-z])([A-Z])/g, '$1_$2')
    .toUpperCase();
}

const ENUM_ARGUMENTS: Record<string, string> = {
  button: 'BROWSER_MOUSE_BUTTON',
  key: 'BROWSER_PRESS_KEY',
  condition: 'BROWSER_WAIT_CONDITION',
  load_state: 'BROWSER_LOAD_STATE',
};

/** The default values that the tools' descriptions promise to the agent. The desktop itself uses other defaults. */
const DEFAULTS: Record<string, Arguments> = {
  browser_open: { focus: true },
  browser_click: { button: 'left' },
};

const PATH_ARGUMENTS = ['cwd', 'command', 'env_file_path'];

function moveToChatFolder(
  path: unknown,
  { folder, project }: Pick<ToolCallContext, 'folder' | 'project'>,
): unknown {
  if (typeof path !== 'string' || !isAbsolute(path)) return path;
  const isOnlyInProject = isPathInside(project, path) && !isPathInside(folder, path);
  return isOnlyInProject ? join(folder, relative(project, path)) : path;
}

/** Converts a preview's program and working folder to absolute paths, which the desktop expects. */
function resolvePreviewPaths({ cwd = '.', command }: Arguments, folder: string): Arguments {
  if (typeof cwd !== 'string' || typeof command !== 'string') return { cwd, command };
  const workingFolder = resolve(folder, cwd);
  const name = command.trim();
  if (/[/\\]/.test(name)) return { cwd: workingFolder, command: resolve(workingFolder, name) };
  const program = findProgramInPath(name);
  if (program) return { cwd: workingFolder, command: program };
  throw new ToolRefusal(
    `The program “${name}” was not found. Arguments belong in “args”. For a program of the project, give the path, such as "node_modules/.bin/vite".`,
  );
}

/** Marks all variables as secret, except for those that the agent declares as public. */
const asSecrets = (vars: unknown): unknown =>
  Array.isArray(vars) ? vars.map((one) => ({ secret: true, ...one })) : vars;

/**
 * Converts values such as "left" to the desktop's names, such as "BROWSER_MOUSE_BUTTON_LEFT". Combines the arguments
 * that identify an element into one object.
 */
function convertBrowserArguments(args: Arguments): Arguments {
  const { locator_kind, locator_value, locator_name, exact, index, ...converted } = args;
  for (const [name, prefix] of Object.entries(ENUM_ARGUMENTS)) {
    if (converted[name] !== undefined)
      converted[name] = `${prefix}_${toUpperSnakeCase(converted[name])}`;
  }
  const hasLocator = locator_kind !== undefined || locator_value !== undefined;
  if (!hasLocator) return converted;
  const locator = {
    kind: `BROWSER_LOCATOR_KIND_${toUpperSnakeCase(locator_kind ?? 'unspecified')}`,
    value: locator_value,
    name: locator_name,
    exact: exact ?? true,
    index,
  };
  return { ...converted, locator };
}

/** Converts an agent's arguments for a desktop tool to the form that the desktop expects. */
export function convertAgentArgumentsForDesktopTool(
  toolName: string,
  input: Arguments,
  context: Pick<ToolCallContext, 'chatId' | 'folder' | 'project'> &
    Partial<Pick<ToolCallContext, 'site'>>,
): Arguments {
  let args: Arguments = { ...DEFAULTS[toolName], ...input };
  if (toolName.startsWith('browser_')) {
    args = convertBrowserArguments(args);
  } else if (context.folder) {
    for (const name of PATH_ARGUMENTS)
      if (name in args) args[name] = moveToChatFolder(args[name], context);
    if (toolName === 'preview_configure') {
      args = { ...args, ...resolvePreviewPaths(args, context.folder) };
    }
  }
  if (toolName === 'request_env_values') args.vars = asSecrets(args.vars);
  return {
    ...args,
    // These properties come last, so that the model's arguments can't override them.
    conversation_id: context.chatId,
    project_path: context.folder || undefined,
    site: context.site,
  };
}
