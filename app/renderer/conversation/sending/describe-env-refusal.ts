import type { EnvRequestAnswer } from '../../../features/browser-workspace/contract/env-requests';

const LET_IGNORE = 'Ask the agent to have git ignore it, then save again.';
const ASK_ANEW = 'Ask the agent to name another file.';

/** What the user can do about a file that they did not choose. */
const WAYS_ON: Record<string, string> = {
  env_file_not_ignored: LET_IGNORE,
  env_file_tracked: LET_IGNORE,
  bad_env_filename: ASK_ANEW,
  env_file_symlink: ASK_ANEW,
  env_path_escape: ASK_ANEW,
  ENOENT: ASK_ANEW,
};

/** Why values were not saved; empty where nobody knows. */
export function describeEnvRefusal({
  code = '',
  error,
}: Extract<EnvRequestAnswer, { success: false }>): string {
  return [error, error && WAYS_ON[code]].filter(Boolean).join(' ');
}
