import { GITHUB_HOST } from '../../services/links/smart-link';

/** Returns the URL of a pull request if it is on GitHub, and null otherwise. */
export const getUrlIfOnGitHub = (url: string): string | null =>
  URL.canParse(url) && new URL(url).hostname === GITHUB_HOST ? url : null;
