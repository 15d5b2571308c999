import {
  type GitSetting,
  readGitSettingsFromEnvironment,
  withGitSettings,
} from '../../../base/node/git';

const CREDENTIAL_HELPER_FOR_URL = /^credential\.(?<url>https:.+)\.helper$/;

/**
 * Applies the desktop's git settings only to the project's repository. Otherwise, git would ignore the user's own
 * credentials for other repositories.
 */
export function restrictGitCredentialsToTheirUrls(
  environment: NodeJS.ProcessEnv,
): NodeJS.ProcessEnv {
  const settings = readGitSettingsFromEnvironment(environment).flatMap(
    ({ key, value }): GitSetting[] => {
      const url = CREDENTIAL_HELPER_FOR_URL.exec(key)?.groups?.url;
      if (!url) {
        // Keeps settings that apply only to one URL, such as `http.https://example.com/.extraHeader`. Drops settings
        // that apply to all repositories.
        const isOnlyForUrl = /^(?:http|url)\.https:/.test(key);
        return isOnlyForUrl ? [{ key, value }] : [];
      }
      return [
        // An empty value makes git ignore the user's own credential helpers.
        { key, value: '' },
        { key, value },
        { key: `credential.${url}.useHttpPath`, value: 'true' },
      ];
    },
  );
  return withGitSettings({}, settings);
}
