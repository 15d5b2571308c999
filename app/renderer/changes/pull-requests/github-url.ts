import { GITHUB_HOST } from '../../services/links/smart-link';

/** The address of a pull request on GitHub's own pages; null for any other. */
export const githubUrlOf = (url: string): string | null =>
  URL.canParse(url) && new URL(url).hostname === GITHUB_HOST ? url : null;
