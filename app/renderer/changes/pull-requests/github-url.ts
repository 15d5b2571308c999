import { GITHUB_HOST } from '../../services/links/smart-link';

/** Returns the URL unchanged if it leads to GitHub. Returns null for pull requests on other hosts. */
export const getUrlIfOnGitHub = (url: string): string | null =>
  URL.canParse(url) && new URL(url).hostname === GITHUB_HOST ? url : null;
