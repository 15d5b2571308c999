import { type Environment, SETTING } from './setting-names';

const USUAL_ADDRESS = {
  codexOAuthIssuer: 'https://auth.openai.com',
  chatGptUrl: 'https://chatgpt.com',
  openRouterSite: 'https://openrouter.ai',
  googleSignInUrl: 'https://accounts.google.com',
  googleTokenUrl: 'https://oauth2.googleapis.com',
  googleApiUrl: 'https://www.googleapis.com',
} as const;

/** Where a service answers that the user has an account with; without a slash at its end. */
export const accountServiceUrl = (name: keyof typeof USUAL_ADDRESS, env: Environment): string =>
  (env[SETTING[name]]?.trim() || USUAL_ADDRESS[name]).replace(/\/+$/, '');
