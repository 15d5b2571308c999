import { delimiter, dirname, isAbsolute } from 'node:path';
import { SETTING } from '../../../base/common/setting-names';
import { findProgram } from '../../../base/node/find-program';
import {
  getGitSettingsForAgents,
  gitSettingsFromEnvironment,
  withGitSettings,
} from '../../../base/node/git';

/** Names the command that a process belongs to, wherever it went since. */
const MARK = 'VOSTREL_COMMAND';

export const createCommandMark = (owner: string, commandId = ''): string => `${MARK}=${owner}/${commandId}`;

/** The programs that the desktop found for this process are there for commands too. */
function searchPath(environment: NodeJS.ProcessEnv): string {
  const folders = (environment.PATH ?? '').split(delimiter).filter(Boolean);
  for (const setting of [SETTING.gitPath, SETTING.ripgrepPath]) {
    const program = environment[setting] ?? '';
    // Last, so that whatever else lies there hides nothing that the user has chosen.
    if (isAbsolute(program) && !folders.includes(dirname(program))) folders.push(dirname(program));
  }
  return folders.join(delimiter);
}

/** Where a command finds a program. */
export const findCommandProgram = (name: string, environment = process.env): string | undefined =>
  findProgram(name, searchPath(environment));

/** Nobody sits before an editor that a command opens: it takes the text as it stands. */
const NO_EDITOR = Object.fromEntries(
  ['EDITOR', 'VISUAL', 'GIT_EDITOR', 'GH_EDITOR', 'SVN_EDITOR', 'HGEDITOR', 'KUBE_EDITOR'].map(
    (name) => [name, 'true'],
  ),
);

/** What an agent's command finds: the user's environment, but not the application's own keys. */
export function createCommandEnvironment(
  environment: NodeJS.ProcessEnv,
  mark: string,
  gitSettings: NodeJS.ProcessEnv = {},
) {
  // The user's editor for rebases would be stronger than the setting above.
  const own = /^(?:VOSTREL_.*(?:SOCKET_PATH|TOKEN|SECRET|KEY)|GIT_SEQUENCE_EDITOR)$/;
  const inherited = Object.entries(environment).filter(([name]) => !own.test(name));
  return {
    ...withGitSettings(Object.fromEntries(inherited), [
      ...getGitSettingsForAgents(),
      ...gitSettingsFromEnvironment(gitSettings),
    ]),
    PATH: searchPath(environment),
    ...NO_EDITOR,
    GIT_TERMINAL_PROMPT: '0',
    GIT_PAGER: 'cat',
    PAGER: 'cat',
    [MARK]: mark.slice(MARK.length + 1),
  };
}
