import { getGitHubAddresses } from '../../../../../../base/common/github-addresses';
import type { GitHubAccountConnection, GitHubIntegrationStatus } from '../../../contract/github';

/** Downloads a small picture and returns it as a data URL, or nothing if that fails. */
export type LoadPicture = (url: string) => Promise<string | null | undefined>;

const VALID_MS = 300_000;
const MAX_PICTURES = 32;
/** Twice the size at which the picture is shown, so that it is sharp on high-resolution screens. */
const PIXELS = '64';

/**
 * Replaces the URLs of the accounts' pictures with the pictures themselves, because the window isn't allowed to load
 * images from the web.
 */
export class AccountPictures {
  private readonly cache = new Map<string, { picture: string; validUntil: number }>();

  constructor(private readonly load: LoadPicture) {}

  async fill(status: GitHubIntegrationStatus): Promise<GitHubIntegrationStatus> {
    const { cli, app, pat } = status;
    const [cliPicture, appPicture, patPicture] = await Promise.all([
      this.getPicture(cli),
      this.getPicture(app),
      this.getPicture(pat),
    ]);
    return {
      ...status,
      cli: { ...cli, avatarUrl: cliPicture },
      app: { ...app, avatarUrl: appPicture },
      pat: { ...pat, avatarUrl: patPicture },
    };
  }

  private async getPicture({ avatarUrl }: GitHubAccountConnection): Promise<string | undefined> {
    if (!avatarUrl?.startsWith(`${getGitHubAddresses(process.env).avatarOrigin}/`))
      return undefined;
    const url = new URL(avatarUrl);
    url.searchParams.set('s', PIXELS);
    const cached = this.cache.get(url.href);
    if (cached && performance.now() < cached.validUntil) return cached.picture;
    const picture = await this.load(url.href);
    if (!picture) return undefined;

    this.cache.delete(url.href);
    const [oldestUrl] = this.cache.keys();
    if (this.cache.size >= MAX_PICTURES && oldestUrl) this.cache.delete(oldestUrl);
    this.cache.set(url.href, { picture, validUntil: performance.now() + VALID_MS });
    return picture;
  }
}
