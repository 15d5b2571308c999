import type { EnvRequestAnswer } from '../../../features/browser-workspace/contract/env-requests';

const ASK_FOR_GITIGNORE =
  'Ask the agent to add the env file to .gitignore. Then save the environment variables again.';
const ASK_TO_UNTRACK =
  'Ask the agent to add the env file to .gitignore and to run git rm --cached for it. Then save the environment variables again.';
const ASK_FOR_OTHER_FILE = 'Ask the agent to save the environment variables in a different file.';

/** The advice that the user gets, by error code. */
const REMEDIES: Record<string, string> = {
  env_file_not_ignored: ASK_FOR_GITIGNORE,
  env_file_tracked: ASK_TO_UNTRACK,
  bad_env_filename: ASK_FOR_OTHER_FILE,
  env_file_symlink: ASK_FOR_OTHER_FILE,
  env_path_escape: ASK_FOR_OTHER_FILE,
  ENOENT: ASK_FOR_OTHER_FILE,
};

/** Explains why environment variables were not saved. Returns an empty text if the reason is unknown. */
export function describeEnvSaveError({
  code = '',
  error,
}: Extract<EnvRequestAnswer, { success: false }>): string {
  return [error, error && REMEDIES[code]].filter(Boolean).join(' ');
}
