import { githubAddresses } from '../../../../../../base/common/github-addresses';
import type { GitHubAccountConnection, GitHubIntegrationStatus } from '../../../contract/github';

/** Downloads a small picture and returns it as a data URL, or nothing if that fails. */
export type LoadPicture = (url: string) => Promise<string | null | undefined>;

const VALID_MS = 300_000;
const MOST = 32;
/** Twice the size at which the picture is shown. */
const PIXELS = '64';

/**
 * Replaces the addresses of the accounts' pictures with the pictures themselves, because the window may not load them.
 */
export class AccountPictures {
  private readonly held = new Map<string, { picture: string; validUntil: number }>();

  constructor(private readonly load: LoadPicture) {}

  async fill(status: GitHubIntegrationStatus): Promise<GitHubIntegrationStatus> {
    const { cli, app, pat } = status;
    const [ofCli, ofApp, ofPat] = await Promise.all([cli, app, pat].map(this.pictureOf));
    return {
      ...status,
      cli: { ...cli, avatarUrl: ofCli },
      app: { ...app, avatarUrl: ofApp },
      pat: { ...pat, avatarUrl: ofPat },
    };
  }

  private pictureOf = async ({
    avatarUrl,
  }: GitHubAccountConnection): Promise<string | undefined> => {
    if (!avatarUrl?.startsWith(`${githubAddresses(process.env).avatarOrigin}/`)) return undefined;
    const url = new URL(avatarUrl);
    url.searchParams.set('s', PIXELS);
    const held = this.held.get(url.href);
    if (held && performance.now() < held.validUntil) return held.picture;
    const picture = await this.load(url.href);
    if (!picture) return undefined;
    this.held.delete(url.href);
    const [oldest] = this.held.keys();
    if (this.held.size >= MOST && oldest) this.held.delete(oldest);
    this.held.set(url.href, { picture, validUntil: performance.now() + VALID_MS });
    return picture;
  };
}
