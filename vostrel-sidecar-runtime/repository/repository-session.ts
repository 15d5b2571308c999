import { realpath } from 'node:fs/promises';
import { dirname } from 'node:path';
import { isRecord } from '../../base/common/is-record';
import { SharedFlights } from '../../base/common/single-flight';
import { gitCredentialHelperEnvironment } from './credentials/git-credential-environment';
import {
  createRepositoryGitCredentialHelper,
  type RepositoryGitCredentialHelper,
} from './credentials/git-credential-helper';
import type { GitUrlAndEnvironment } from './repository-client';
import { type RepositoryContext, readContext, remoteSpellings } from './repository-context';
import { RepositoryFailure } from './repository-failure';
import { type RunGit, verifyCheckoutFolderAndRemote } from './verify-checkout';

/**
 * The purpose of a credential: "api" for requests to the host's API, "git" for git commands, and "findings" for
 * comments with the findings of a code review.
 */
export type CredentialKind = 'api' | 'git' | 'findings';

/** Requests the session's repository, or a credential for it, from the cloud service. */
export type RequestFromCloud = (
  phase: 'prepare' | 'credential',
  fields?: { credential_kind?: CredentialKind },
) => Promise<unknown>;

interface SessionCredential {
  username: string;
  password: string;
  /** When the credential expires, on the clock of `performance.now()`, which the user can't change. */
  expiry: number;
  unixExpiry: number;
}

interface GitExecution {
  environment: NodeJS.ProcessEnv;
  program: string;
  socket: string;
  /** The installation folder of Node.js, which runs `program`. */
  runtime_root: string;
}

interface RepositorySessionOptions {
  /** The real path of the checkout. */
  root: string;
  boundPath: () => Promise<string | null>;
  ask: RequestFromCloud;
  /** The only repository that the session may access, or null if it isn't known yet. */
  expected: RepositoryContext | null;
  runGit: RunGit;
  gitPath: string;
  helperProgramPath: string;
}

const VERIFIED_FOR_MS = 60_000;
const RENEWED_BEFORE_MS = 30_000;

const closed = () => new RepositoryFailure('EXECUTION_UNAVAILABLE', 'Repository session closed.');

async function findRuntimeRoot(): Promise<string> {
  const executable = await realpath(process.execPath);
  const folder = dirname(dirname(executable));
  return executable.includes('/Contents/MacOS/') ? dirname(folder) : folder;
}

/** Gives access to the repository of one checkout. Checks at most once a minute whether the access is still allowed. */
export class RepositorySession {
  private bound: RepositoryContext | null;
  private context: RepositoryContext | null = null;
  private commonFolder = '';
  /** The URLs of the checkout's remote. */
  private addresses: string[] = [];
  private verifiedAt = Number.NEGATIVE_INFINITY;
  private isClosed = false;
  private readonly verifications = new SharedFlights<void>();
  private readonly credentials = new Map<CredentialKind, Promise<SessionCredential>>();
  private helper: Promise<RepositoryGitCredentialHelper> | null = null;

  constructor(private readonly options: RepositorySessionOptions) {
    this.bound = options.expected;
  }

  get descriptor(): RepositoryContext {
    if (!this.context) throw closed();
    return this.context;
  }

  /** The git folder that all worktrees of the repository share. */
  get commonDirectory(): string {
    return this.commonFolder;
  }

  async check(): Promise<void> {
    if (this.isClosed) throw closed();
    if (performance.now() - this.verifiedAt < VERIFIED_FOR_MS) return;
    await this.verifications.run('', () => this.verify());
    if (this.isClosed) throw closed();
  }

  async credential(kind: CredentialKind): Promise<SessionCredential> {
    await this.check();
    for (;;) {
      const cachedCredential = this.credentials.get(kind);
      if (!cachedCredential) return this.fetchCredential(kind);
      const credential = await cachedCredential;
      if (this.credentials.get(kind) !== cachedCredential) continue;
      if (credential.expiry > performance.now() + RENEWED_BEFORE_MS) return credential;
      return this.fetchCredential(kind);
    }
  }

  /** Forgets all credentials, so that new ones are requested. Called when the git host has rejected one. */
  erase(): void {
    this.credentials.clear();
  }

  async gitExecution(): Promise<GitExecution> {
    const helper = await this.credentialHelper();
    return {
      environment: this.environmentFor(helper, this.spellingsOf(helper)),
      program: helper.programPath,
      socket: helper.socketPath,
      runtime_root: await findRuntimeRoot(),
    };
  }

  /**
   * Returns the repository's URL, and the environment variables that git needs for it. Throws an error if `url` belongs
   * to another repository.
   */
  async managedTransport(url: string): Promise<GitUrlAndEnvironment> {
    const helper = await this.credentialHelper();
    const { canonicalUrl } = helper;
    if (!this.spellingsOf(helper).includes(url)) {
      const message = 'The Git destination differs from the canonical repository.';
      throw new RepositoryFailure('REMOTE_MISMATCH', message);
    }
    return { url: canonicalUrl, env: this.environmentFor(helper, [canonicalUrl]) };
  }

  async close(): Promise<void> {
    this.isClosed = true;
    const helper = await this.helper?.catch(() => null);
    this.erase();
    await helper?.close();
  }

  private spellingsOf = ({ canonicalUrl }: Pick<RepositoryGitCredentialHelper, 'canonicalUrl'>) => [
    ...new Set([...remoteSpellings(canonicalUrl), ...this.addresses]),
  ];

  private async verify(): Promise<void> {
    const { ask, root, boundPath, runGit } = this.options;
    const startedAt = performance.now();
    const context = readContext(await ask('prepare'));
    const { bound } = this;
    const isSame =
      !bound ||
      (bound.canonical_url === context.canonical_url &&
        bound.repositoryId === context.repositoryId);
    if (!isSame) {
      throw new RepositoryFailure('REMOTE_MISMATCH', 'The repository binding changed.');
    }
    const checkout = await verifyCheckoutFolderAndRemote(root, await boundPath(), context, runGit);
    this.commonFolder = checkout.commonDirectory;
    this.addresses = checkout.addresses;
    this.bound = context;
    this.context = { ...context, canonical_url: checkout.canonicalUrl };
    this.verifiedAt = startedAt;
  }

  private fetchCredential(kind: CredentialKind): Promise<SessionCredential> {
    const fetched = this.askForCredential(kind);
    this.credentials.set(kind, fetched);
    fetched.catch(() => {
      if (this.credentials.get(kind) === fetched) this.credentials.delete(kind);
    });
    return fetched;
  }

  private async askForCredential(credential_kind: CredentialKind): Promise<SessionCredential> {
    const askedAt = performance.now();
    const answer = await this.options.ask('credential', { credential_kind });
    const { username, password, expires_in, expires_at } = isRecord(answer) ? answer : {};
    return {
      username: String(username),
      password: String(password),
      expiry: askedAt + Number(expires_in) * 1000,
      unixExpiry: Math.floor(Date.parse(String(expires_at)) / 1000),
    };
  }

  private async credentialHelper(): Promise<RepositoryGitCredentialHelper> {
    await this.check();
    if (!this.helper) {
      const { canonical_url: canonicalUrl, provider } = this.descriptor;
      const made = createRepositoryGitCredentialHelper({
        canonicalUrl,
        provider,
        helperProgramPath: this.options.helperProgramPath,
        now: () => performance.now(),
        credential: async () => {
          const { username, password, expiry, unixExpiry } = await this.credential('git');
          return {
            username,
            password,
            expiresAtMonotonic: expiry,
            expiresAtUnixSeconds: unixExpiry,
          };
        },
      });
      this.helper = made;
      made.catch(() => {
        if (this.helper === made) this.helper = null;
      });
    }
    return this.helper;
  }

  private environmentFor(helper: RepositoryGitCredentialHelper, spellings: readonly string[]) {
    return {
      ...gitCredentialHelperEnvironment(helper, spellings),
      VOSTREL_GIT_BIN: this.options.gitPath,
    };
  }
}
