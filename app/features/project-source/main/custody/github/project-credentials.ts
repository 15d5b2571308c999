/*
 * Turns a command's scope into a short-lived GitHub token obtained from the cloud service. A call
 * works out the target repository, obtains a runtime proof, looks in the cache and among the
 * running requests, and only then sends a request, whose answer is checked before it is cached.
 * The account can change during these waits, so it is compared with the one at the start.
 * Credentials and project lookups are cached per instance: forget() empties both caches, and
 * clear() also invalidates the running requests.
 */
import { createFence } from '../../../../../../base/common/fence';
import { isRecord } from '../../../../../../base/common/is-record';
import { isSameRepositoryName } from '../../../../../../base/common/repository-name';
import { readGitHubOrigin } from '../../../../../../base/node/github-repository-name';
import { type GitHubBackend, githubBackendRequest } from '../github-backend-request';
import { type AppConnectionStatus, parseGitHubAppConnectionStatus } from './app-connection';
import { type CloudProject, findProjectOfCheckout, readCheckout } from './checkout-project';
import type { LegacyCredential } from './connection-store';
import { getNoReplyEmail } from './github-account';
import type {
  GitHubAccount,
  GitHubCommandCredential,
  GitHubCredentialScope,
} from './github-integration';

/** Proves to the cloud service that a request comes from the computer on which the agent runtime runs. */
export interface RuntimeProof {
  proof: string;
  runtimeId: string;
  runtimeGeneration: number;
  processEpoch: string;
  expiresAt?: Date | string;
}

export interface ProjectCredentialOptions extends GitHubBackend {
  getRuntimeProof: () => Promise<RuntimeProof>;
  listProjects: () => Promise<CloudProject[]>;
  now?: () => number;
}

type Target =
  | { kind: 'project'; project_id: string }
  | { kind: 'repository'; full_name: string; repository_id?: string }
  | { kind: 'setup'; github_user_id: number };

interface CachedCredential<Value> {
  value: Value;
  validUntil: number;
}

const CREDENTIAL_VALID_MS = 300_000;
/**
 * An answer with less time left is refused, and a cached token is no longer used this long before
 * it expires, so a command starts with about a minute or more.
 */
const MIN_LIFETIME_MS = 60_000;
const MAX_CREDENTIALS = 32;
const LOOKUP_VALID_MS = 60_000;
const MAX_LOOKUPS = 64;
/**
 * One half of a full name: a letter or digit, then up to 99 more characters. FULL_NAME needs
 * exactly two halves, so "ada/shop" passes, but "shop", "ada/shop/x" and "-a/shop" don't.
 */
const PART = '[A-Za-z0-9][A-Za-z0-9_.-]{0,99}';
const FULL_NAME = new RegExp(`^${PART}/${PART}$`);
const REPOSITORY_REQUIRED = 'A GitHub repository is required for this operation.';

/** Adds an entry to a cache. If the cache is full, all other entries are removed first. */
function addToCache<Value>(
  cache: Map<string, CachedCredential<Value>>,
  maxEntries: number,
  key: string,
  entry: CachedCredential<Value>,
) {
  if (cache.size >= maxEntries) cache.clear();
  cache.set(key, entry);
}

/** Requests and caches short-lived credentials of the GitHub App, each of them for one repository. */
export class GitHubProjectCredentials {
  private epoch = 0;
  private readonly credentials = new Map<string, CachedCredential<GitHubCommandCredential>>();
  private readonly lookups = new Map<string, CachedCredential<CloudProject | null>>();
  /**
   * Running requests by cache key, so that identical simultaneous calls share one. Because
   * forget() leaves them alone, a request may still fill the cache afterwards.
   */
  private readonly pending = new Map<string, Promise<GitHubCommandCredential>>();

  constructor(private readonly options: ProjectCredentialOptions) {}

  /** Forgets all credentials and makes running requests fail, because the connection has changed. */
  clear = (): void => {
    this.epoch += 1;
    this.pending.clear();
    this.forget();
  };

  /** Forgets all credentials, but lets running requests finish. */
  forget = (): void => {
    this.credentials.clear();
    this.lookups.clear();
  };

  /**
   * Returns only the commit author for "identity", which needs neither a repository nor a valid
   * proof, and otherwise a token as well. The generation comes from the caller and is part of the
   * cache keys, so a credential from an earlier connection isn't reused.
   */
  credential = async (
    scope: GitHubCredentialScope,
    github: GitHubAccount,
    generation: number,
  ): Promise<GitHubCommandCredential> => {
    const { check, account } = this.begin('Sign in to Vostrel before using GitHub.');
    const identity = { name: github.login, email: getNoReplyEmail(github) };
    if (scope.purpose === 'identity') return { token: null, managed: true, identity };

    const { target, repository } = await this.targetOf(scope, github, generation);
    check();
    const { proof, runtimeId, runtimeGeneration, processEpoch } = await this.proof();
    check();
    // Everything except "read" asks for write access, including "setup", "link" and a missing
    // purpose.
    const purpose = scope.purpose === 'read' ? 'read' : 'write';
    const runtime = [runtimeId, runtimeGeneration, processEpoch];
    // The repository ID is listed separately because a project target doesn't contain it, although
    // accept() compares it with the answer.
    const request = [account, github.accountId, generation, target, scope.repositoryId, purpose];
    const key = JSON.stringify([...request, ...runtime]);
    const cachedCredential = this.credentials.get(key);
    if (cachedCredential && this.now() < cachedCredential.validUntil) return cachedCredential.value;
    // Nothing is awaited between this look and the entry made below, so two callers can't both
    // start a request for the same key.
    const pendingRequest = this.pending.get(key);
    if (pendingRequest) return pendingRequest;

    const requestCredential = async () => {
      const isUnchanged = createFence(() => this.epoch);
      const route = '/agents/sidecar/runtimes/repository-credential';
      const answer = await this.ask(route, { target, purpose }, proof);
      check();
      if (!isUnchanged()) throw new Error('The GitHub connection changed. Retry the operation.');
      const credential = this.accept(answer, { github, repository, id: scope.repositoryId });
      const value = { ...credential.value, identity };
      addToCache(this.credentials, MAX_CREDENTIALS, key, { ...credential, value });
      return value;
    };
    const newRequest = requestCredential().finally(() => {
      // After clear(), a newer request may be stored under this key, and the older one must not
      // remove it.
      if (this.pending.get(key) === newRequest) this.pending.delete(key);
    });
    this.pending.set(key, newRequest);
    return newRequest;
  };

  /** Returns the project to which a folder belongs, or null if there is none. */
  projectForCheckout = async (folder: string, generation = 0): Promise<CloudProject | null> => {
    const { check, account } = this.begin('Sign in to Vostrel before using a repository.');
    const checkout = await readCheckout(folder);
    const key = JSON.stringify([account, generation, checkout]);
    const cachedLookup = this.lookups.get(key);
    if (cachedLookup && this.now() < cachedLookup.validUntil) return cachedLookup.value;
    const projects = await this.options.listProjects().catch((error) => {
      this.forget();
      throw error;
    });
    if (!Array.isArray(projects)) throw new Error('Vostrel returned an invalid project list.');
    const value = await findProjectOfCheckout(checkout, projects);
    check();
    // A null result is kept as well, so a newly added project can go unnoticed for up to a minute
    // unless the caches are emptied.
    const validUntil = this.now() + LOOKUP_VALID_MS;
    addToCache(this.lookups, MAX_LOOKUPS, key, { value, validUntil });
    return value;
  };

  migrate = async (
    { accessToken, refreshToken }: LegacyCredential,
    revision: unknown,
  ): Promise<AppConnectionStatus> => {
    const { check } = this.begin('Sign in to Vostrel to migrate GitHub.');
    const { proof } = await this.proof();
    check();
    const tokens = { access_token: accessToken, refresh_token: refreshToken };
    const body = { ...tokens, expected_revision: revision ?? undefined };
    const route = '/agents/sidecar/runtimes/github-connection-migration';
    return parseGitHubAppConnectionStatus(await this.ask(route, body, proof));
  };

  private now = () => this.options.now?.() ?? Date.now();

  /**
   * Notes the current account and returns a check that throws once the account is a different one.
   * Call this before the first wait, or a change during that wait goes unnoticed.
   */
  private begin(signInFirst: string) {
    const { getAccountId } = this.options;
    const account = getAccountId();
    if (!account) throw new Error(signInFirst);
    const isSame = createFence(getAccountId);
    const check = () => {
      if (isSame()) return;
      throw new Error('Your Vostrel account changed. Retry the GitHub operation.');
    };
    return { account, check };
  }

  private async proof(): Promise<RuntimeProof> {
    const proof = await this.options.getRuntimeProof();
    const isUsable = proof.proof && new Date(proof.expiresAt ?? 0).getTime() > this.now();
    if (isUsable) return proof;
    throw new Error('The desktop runtime must reconnect before authorizing GitHub.');
  }

  private async ask(route: string, body: object, proof: string): Promise<unknown> {
    try {
      return await githubBackendRequest(this.options, route, { method: 'POST', body, proof });
    } catch (error) {
      this.forget();
      throw error;
    }
  }

  /**
   * Decides what to request a credential for. A repository named in the scope wins over the
   * checkout's origin, but neither may differ from the known repository of the checkout's project.
   */
  private async targetOf(
    { purpose, cwd, repository, repositoryId }: GitHubCredentialScope,
    github: GitHubAccount,
    generation: number,
  ): Promise<{ target: Target; repository: string | null }> {
    if (purpose === 'setup') {
      return { target: { kind: 'setup', github_user_id: github.accountId }, repository: null };
    }
    let requestedRepository = repository;
    if (requestedRepository === undefined && cwd) {
      const origin = await readGitHubOrigin(cwd);
      requestedRepository = origin.repository ?? undefined;
    }
    const findProject = async () => (cwd ? this.projectForCheckout(cwd, generation) : null);
    const hasOtherRepository = (project: CloudProject | null): boolean => {
      const projectRepository = project?.repository_full_name;
      if (!requestedRepository || !projectRepository) return false;
      return !isSameRepositoryName(requestedRepository, projectRepository);
    };
    let project = await findProject();
    if (hasOtherRepository(project)) {
      // The difference may come from an outdated lookup, for example after a rename from ada/shop
      // to ada/store, so the project list is read again before the command is refused.
      this.lookups.clear();
      project = await findProject();
    }
    if (hasOtherRepository(project)) {
      throw new Error(
        'The GitHub destination differs from this project’s repository. Reconnect the intended repository.',
      );
    }
    if (!requestedRepository || !FULL_NAME.test(requestedRepository)) {
      throw new Error(REPOSITORY_REQUIRED);
    }
    // A project without a known repository is treated like no project: the repository's name is
    // sent instead of the project's ID.
    const target: Target = project?.repository_full_name
      ? { kind: 'project', project_id: project.id }
      : {
          kind: 'repository',
          full_name: requestedRepository,
          ...(repositoryId && { repository_id: repositoryId }),
        };
    return { target, repository: requestedRepository };
  }

  /** Checks that the response contains the requested credential, and that it is valid for long enough. */
  private accept(
    answer: unknown,
    wanted: { github: GitHubAccount; repository: string | null; id: string | undefined },
  ): CachedCredential<GitHubCommandCredential> {
    const {
      password,
      expires_at,
      github_user_id,
      github_login,
      repository_id,
      repository_full_name,
    } = isRecord(answer) ? answer : {};
    // Comparisons with NaN are false, so a missing or unreadable date fails the lifetime check
    // below.
    const expiresAt = typeof expires_at === 'string' ? Date.parse(expires_at) : Number.NaN;
    // For "setup", no repository is wanted, so the one in the answer is neither checked nor passed
    // on.
    const isForRepository =
      wanted.repository === null ||
      (typeof repository_id === 'string' &&
        typeof repository_full_name === 'string' &&
        isSameRepositoryName(repository_full_name, wanted.repository) &&
        (!wanted.id || repository_id === wanted.id));
    const isForAccount =
      github_user_id === wanted.github.accountId && typeof github_login === 'string';
    const isValidLongEnough = expiresAt > this.now() + MIN_LIFETIME_MS;
    if (typeof password !== 'string' || !isForAccount || !isForRepository || !isValidLongEnough) {
      this.forget();
      throw new Error(
        'Vostrel returned an invalid repository credential. Reconnect the project and retry.',
      );
    }
    const repository = { id: String(repository_id), fullName: String(repository_full_name) };
    // At 12:00, a token that expires at 13:00 is reused until 12:05, the earlier of 12:59 and
    // 12:05. One that expires at 12:03 is reused until 12:02.
    return {
      value: { token: password, managed: true, ...(wanted.repository && { repository }) },
      validUntil: Math.min(expiresAt - MIN_LIFETIME_MS, this.now() + CREDENTIAL_VALID_MS),
    };
  }
}
