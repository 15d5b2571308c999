import { type Environment, SETTING } from './setting-names';

const DEFAULT_URLS = {
  codexOAuthIssuer: 'https://auth.openai.com',
  chatGptUrl: 'https://chatgpt.com',
  openRouterSite: 'https://openrouter.ai',
  googleSignInUrl: 'https://accounts.google.com',
  googleTokenUrl: 'https://oauth2.googleapis.com',
  googleApiUrl: 'https://www.googleapis.com',
} as const;

/** Returns the base URL of an external service where the user has an account, without a slash at the end. */
export const getAccountServiceUrl = (name: keyof typeof DEFAULT_URLS, env: Environment): string =>
  (env[SETTING[name]]?.trim() || DEFAULT_URLS[name]).replace(/\/+$/, '');
