import { delimiter, dirname, isAbsolute } from 'node:path';
import { SETTING } from '../../../base/common/setting-names';
import { findProgram } from '../../../base/node/find-program';
import {
  getGitSettingsForAgents,
  readGitSettingsFromEnvironment,
  withGitSettings,
} from '../../../base/node/git';

/**
 * The environment variable that identifies the command to which a process belongs, even if the process has detached
 * itself.
 */
const MARK = 'VOSTREL_COMMAND';

export const createCommandMark = (owner: string, commandId = ''): string =>
  `${MARK}=${owner}/${commandId}`;

/**
 * Returns the PATH for commands. It includes the folders of the programs that the desktop application has found for
 * this process.
 */
function searchPath(environment: NodeJS.ProcessEnv): string {
  const folders = (environment.PATH ?? '').split(delimiter).filter(Boolean);
  for (const setting of [SETTING.gitPath, SETTING.ripgrepPath]) {
    const program = environment[setting] ?? '';
    // Adds the program's folder at the end of PATH, so that other programs in this folder don't override the user's own
    // versions.
    if (isAbsolute(program) && !folders.includes(dirname(program))) folders.push(dirname(program));
  }
  return folders.join(delimiter);
}

/** Returns the path of the program that an agent's shell command would run for this name. */
export const findProgramInPath = (name: string, environment = process.env): string | undefined =>
  findProgram(name, searchPath(environment));

/**
 * Uses the program `true` as the editor of all commands, because it ends at once and leaves the text unchanged. A real
 * editor would have no visible window, so the command would wait for it forever.
 */
const NO_EDITOR = Object.fromEntries(
  ['EDITOR', 'VISUAL', 'GIT_EDITOR', 'GH_EDITOR', 'SVN_EDITOR', 'HGEDITOR', 'KUBE_EDITOR'].map(
    (name) => [name, 'true'],
  ),
);

/** Returns the environment for an agent's command: the user's environment without the application's own keys. */
export function createAgentCommandEnvironment(
  userEnvironment: NodeJS.ProcessEnv,
  processMarkerVariable: string,
  gitSettings: NodeJS.ProcessEnv = {},
) {
  // Agents must not inherit `GIT_SEQUENCE_EDITOR`, because `git rebase -i` would wait for that editor forever.
  const ownVariables = /^(?:VOSTREL_.*(?:SOCKET_PATH|TOKEN|SECRET|KEY)|GIT_SEQUENCE_EDITOR)$/;
  const inherited = Object.entries(userEnvironment).filter(([name]) => !ownVariables.test(name));
  return {
    ...withGitSettings(Object.fromEntries(inherited), [
      ...getGitSettingsForAgents(),
      ...readGitSettingsFromEnvironment(gitSettings),
    ]),
    PATH: searchPath(userEnvironment),
    ...NO_EDITOR,
    GIT_TERMINAL_PROMPT: '0',
    GIT_PAGER: 'cat',
    PAGER: 'cat',
    // Removes "NAME=" from `processMarkerVariable`, which has the form "NAME=value".
    [MARK]: processMarkerVariable.slice(MARK.length + 1),
  };
}
