/*
 * Works out what GitHub demands of a merge into a branch by combining two independent sources,
 * rulesets and classic branch protection. The policy and the required checks are separate results,
 * but both draw on the same cached rules and branch state. Helpers throw when a response lacks
 * something needed or contradicts another, and the two public methods turn that into null. An
 * empty list of checks therefore means that none are required, while null means that this couldn't
 * be established.
 */
import { isRecord } from '../../../base/common/is-record';
import { hasText } from '../../../base/common/non-empty-text';
import {
  type ProviderRecord,
  positive,
  record,
  sha,
  string,
  unavailable,
} from '../response-validation';
import type { GitHubRepositoryHttp } from './http';

/** The rules for merges into a branch. */
export interface MergePolicyEvidence {
  /** Whether the branch's rules apply to all accounts and GitHub Apps, without exceptions. */
  bypassSafe: boolean;
  queueRequired: boolean;
  reviewRequired: boolean;
  squashAllowed: boolean;
  /**
   * The branch's head commit when its state was read. The state is cached, so the same instance
   * keeps returning this commit even if the branch moves on.
   */
  baseSha: string;
}

interface BranchState {
  branch: ProviderRecord;
  /** The branch's classic protection, which is independent of rulesets, or null if it has none. */
  protection: ProviderRecord | null;
}

const PAGE = 100;
/**
 * Together with `PAGE`, this limits a branch to 999 rules: a full tenth page leaves open whether
 * more follow, so reading fails.
 */
const MOST_PAGES = 10;
const LOGIN = /^[A-Za-z0-9-]{1,39}$/;
/**
 * With any other role, such as a custom one, classic protection counts as possible to bypass.
 */
const USUAL_ROLES: readonly unknown[] = ['read', 'triage', 'write', 'maintain', 'admin'];

const createUnclearPolicyFailure = () =>
  unavailable('The branch protection rules could not be read.');

/**
 * A missing list is an error instead of an empty list, because it would otherwise look like a
 * branch without requirements.
 */
function list(value: unknown): unknown[] {
  if (Array.isArray(value)) return value;
  throw createUnclearPolicyFailure();
}

function flag(value: unknown): boolean {
  if (typeof value === 'boolean') return value;
  throw createUnclearPolicyFailure();
}

/** Caches the result of `read` for each branch, even if `read` fails. */
function once<Value>(read: (branch: string) => Promise<Value>): (branch: string) => Promise<Value> {
  // Holds promises, not values, so callers that overlap share one request. A failure stays for the
  // life of the instance; trying again takes a new one.
  const cache = new Map<string, Promise<Value>>();
  return (branch) => {
    const result = cache.get(branch) ?? read(branch);
    cache.set(branch, result);
    return result;
  };
}

const nullOnError = <Value>(promise: Promise<Value>): Promise<Value | null> =>
  promise.catch(() => null);

/**
 * Reads the rules for merges into a repository's branches. If GitHub's responses are incomplete or contradictory, the
 * result is null, and nothing may be merged.
 */
export class GitHubRepositoryPolicy {
  private readonly rulesOf = once((branch) => this.readRules(branch));
  private readonly stateOf = once((branch) => this.readState(branch));

  constructor(private readonly http: GitHubRepositoryHttp) {}

  requiredChecks = (branch: string): Promise<string[] | null> =>
    nullOnError(this.readRequiredChecks(branch));

  mergePolicy = (branch: string): Promise<MergePolicyEvidence | null> =>
    nullOnError(this.readPolicy(branch));

  private async read(path: string): Promise<ProviderRecord> {
    return record(await this.http.json(this.http.repositoryPath + path));
  }

  private async readRules(branch: string): Promise<ProviderRecord[]> {
    const rules: ProviderRecord[] = [];
    for (let page = 1; page <= MOST_PAGES; page += 1) {
      const pageRules = list(await this.http.branchRules(branch, `per_page=${PAGE}&page=${page}`));
      if (pageRules.length > PAGE) throw createUnclearPolicyFailure();
      rules.push(...pageRules.map(record));
      // A short page is the last one. With 250 rules, the pages hold 100, 100 and 50; with exactly
      // 100, a second, empty page ends the loop.
      if (pageRules.length < PAGE) return rules;
    }
    throw createUnclearPolicyFailure();
  }

  private async readState(name: string): Promise<BranchState> {
    const branch = await this.read(`/branches/${encodeURIComponent(name)}`);
    if (branch.name !== name) throw createUnclearPolicyFailure();
    if (!flag(branch.protected)) return { branch, protection: null };
    // True if the branch is protected by rulesets alone.
    const hasOnlyRulesets = isRecord(branch.protection) && branch.protection.enabled === false;
    if (!hasOnlyRulesets) {
      // Classic protection is expected here, so a 404 is an error and not a sign that there is
      // none.
      const path = `/branches/${encodeURIComponent(name)}/protection`;
      return { branch, protection: await this.read(path) };
    }
    const protection = await this.http.classicProtection(name);
    // Both cases contradict the branch's state: classic protection exists although it was reported
    // as disabled, or no rule explains why the branch is protected.
    if (protection || (await this.rulesOf(name)).length === 0) throw createUnclearPolicyFailure();
    return { branch, protection };
  }

  private async readRequiredChecks(branch: string): Promise<string[]> {
    // Drops duplicates and keeps the order of first appearance, so 'test', 'test', 'build' becomes
    // 'test', 'build'. Names from rulesets come before classic ones.
    const names = new Set<unknown>();
    const addContexts = (checks: unknown) => {
      for (const check of list(checks)) names.add(record(check).context);
    };
    for (const { type, parameters } of await this.rulesOf(branch)) {
      if (type === 'required_status_checks') addContexts(record(parameters).required_status_checks);
    }
    const { protection } = await this.stateOf(branch);
    if (protection) {
      // GitHub leaves out the settings that are turned off.
      const { required_status_checks: required = null } = protection;
      if (required !== null) {
        const { contexts, checks } = record(required);
        for (const context of list(contexts)) names.add(context);
        addContexts(checks);
      }
    }
    const checkNames = [...names];
    // One unusable name fails the whole result, since leaving it out would hide a required check.
    if (checkNames.every(hasText)) return checkNames;
    throw createUnclearPolicyFailure();
  }

  private async readPolicy(name: string): Promise<MergePolicyEvidence> {
    const { branch, protection } = await this.stateOf(name);
    const repository = await this.read('');
    // GitHub sends the id as a number, while the session holds it as a string. The check catches a
    // name that now leads to a different repository.
    if (String(repository.id) !== this.http.session.repositoryId)
      throw createUnclearPolicyFailure();
    const rules = await this.rulesOf(name);
    const has = (type: string) => rules.some((rule) => rule.type === type);
    const isSafe = await this.areRulesSafe(rules);
    // Without classic protection this is null, and the rulesets alone decide.
    const classic = protection && (await this.readClassic(protection, repository));
    return {
      bypassSafe: isSafe && classic?.isSafe !== false,
      queueRequired: has('merge_queue'),
      reviewRequired: has('pull_request') || classic?.reviewRequired === true,
      squashAllowed: flag(repository.allow_squash_merge),
      baseSha: sha(record(branch.commit).sha),
    };
  }

  private async areRulesSafe(rules: readonly ProviderRecord[]): Promise<boolean> {
    let isSafe = true;
    // Several rules can belong to one ruleset, so each ruleset is read once. Without rules, the
    // loop is skipped and the result is true.
    for (const id of new Set(rules.map((rule) => positive(rule.ruleset_id)))) {
      const set = await this.read(`/rulesets/${id}?includes_parents=true`);
      if (set.id !== id || set.enforcement !== 'active') throw createUnclearPolicyFailure();
      const actors = Array.isArray(set.bypass_actors) ? set.bypass_actors : [];
      const canAppsBypass = actors.some((actor) => record(actor).actor_type === 'Integration');
      // The loop goes on after this, so an inactive ruleset further on still makes the policy
      // unclear.
      if (set.current_user_can_bypass !== 'never' || canAppsBypass) isSafe = false;
    }
    return isSafe;
  }

  private async readClassic(protection: ProviderRecord, repository: ProviderRecord) {
    // GitHub leaves out required reviews if they are turned off, but always sends `enforce_admins`.
    const { required_pull_request_reviews: reviews = null, enforce_admins: admins } = protection;
    if (admins === undefined) throw createUnclearPolicyFailure();
    const role = await this.readRole();
    // Admins are exempt from classic protection unless `enforce_admins` is enabled. An admin thus
    // gets `isSafe: false` when it is disabled, whereas the role 'write' isn't affected.
    const isAdmin = record(repository.permissions).admin === true || role === 'admin';
    const isEnforced = isRecord(admins) && admins.enabled === true;
    return {
      reviewRequired: reviews !== null,
      isSafe:
        !this.canPassOverReviews(reviews) && USUAL_ROLES.includes(role) && (!isAdmin || isEnforced),
    };
  }

  private canPassOverReviews(reviews: unknown): boolean {
    if (reviews === null) return false;
    const { bypass_pull_request_allowances: allowances } = record(reviews);
    if (allowances === undefined) return false;
    const { users, teams, apps } = record(allowances);
    // Any entry counts, whether or not it concerns the current account. All three lists are
    // checked first, so a missing one throws even if another has entries.
    return [users, teams, apps].map(list).some((allowed) => allowed.length > 0);
  }

  private async readRole(): Promise<string> {
    const { providerLogin: login } = this.http.session;
    if (!LOGIN.test(login)) throw createUnclearPolicyFailure();
    const permission = await this.read(`/collaborators/${encodeURIComponent(login)}/permission`);
    const { login: permissionLogin } = record(permission.user);
    // GitHub logins ignore case, so 'Ada' and 'ada' are the same account. A different login would
    // mean judging by someone else's role.
    if (string(permissionLogin).toLowerCase() !== login.toLowerCase())
      throw createUnclearPolicyFailure();
    return string(permission.role_name);
  }
}
