import { createHash } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import type { Environment } from '../../../../base/common/setting-names';
import type { MachineCredentialDetection } from '../../../shared/channels/credentials';
import { connectionMethods } from '../../backend/credentials/credential-records';
import type { MachineStateFiles } from '../machine-state-files';
import { claudeCredentialFiles, claudeTokens, detectClaude } from './detect-claude';
import { codexAuthPath, detectCodex, readCodexSignIn } from './detect-codex';
import { canReuseMachineDetection } from './reuse-detection';

/** Digests of all that a detection depends on. */
interface Grounds {
  /** Claude Code writes to its files also when it is only asked. */
  claudeFiles: string;
  others: string;
}

interface Detection {
  grounds: Grounds;
  value: MachineCredentialDetection | null;
  pending: Promise<MachineCredentialDetection> | null;
  consecutiveDiscoveryFailures: number;
}

const MOST_COUNTED_FAILURES = 4;

/**
 * Finds the sign-ins on this computer that agents can work with. Each account has one detection at a
 * time, which all who ask share; what was found is told again while it is fresh and nothing that it
 * depends on has changed.
 */
export class MachineCredentials {
  private readonly machineDetections = new Map<string | null, Detection>();

  constructor(
    private readonly homeFolder: string,
    private readonly files: Pick<
      MachineStateFiles,
      'readMachineDetectionState' | 'writeMachineDetectionState'
    >,
  ) {}

  async getMachineCredentials(
    accountId: string | null,
    env: Environment,
    force = false,
  ): Promise<MachineCredentialDetection> {
    const grounds = await this.readGrounds(accountId, env);
    const latest = this.machineDetections.get(accountId);
    const known = latest?.grounds.others === grounds.others ? latest : null;
    if (known?.pending) return known.pending;
    const failures = known?.consecutiveDiscoveryFailures ?? 0;
    if (!force && known?.value && known.grounds.claudeFiles === grounds.claudeFiles) {
      if (canReuseMachineDetection(known.value, Date.now(), failures)) return known.value;
    }
    const detection: Detection = {
      grounds,
      value: null,
      pending: null,
      consecutiveDiscoveryFailures: failures,
    };
    this.machineDetections.set(accountId, detection);
    detection.pending = this.detect(accountId, env, detection).finally(() => {
      detection.pending = null;
    });
    return detection.pending;
  }

  /** For a choice of a model: what a failed look-up left open is tried again. */
  async getRoutingMachineCredentials(
    accountId: string,
    env: Environment,
  ): Promise<MachineCredentialDetection> {
    const known = this.machineDetections.get(accountId)?.value;
    const hasFailed = known?.codex.model_discovery_status === 'failed';
    return this.getMachineCredentials(accountId, env, hasFailed);
  }

  private async detect(
    accountId: string | null,
    env: Environment,
    detection: Detection,
  ): Promise<MachineCredentialDetection> {
    const found = await this.detectMachineCredentials(accountId, env);
    let grounds = await this.readGrounds(accountId, env);
    if (grounds.claudeFiles !== detection.grounds.claudeFiles) {
      // Somebody may have signed in meanwhile, or the program has written there itself. It would do so
      // each time: what it says now counts for the files as it leaves them.
      found.claude = await detectClaude(env, this.homeFolder);
      grounds = await this.readGrounds(accountId, env);
    }
    // Signed in or out meanwhile: what was found is of before.
    if (grounds.others !== detection.grounds.others) {
      detection.pending = null;
      return this.getMachineCredentials(accountId, env);
    }
    detection.grounds = grounds;
    const { model_discovery_status: status } = found.codex;
    detection.consecutiveDiscoveryFailures =
      status === 'failed' || status === 'cached'
        ? Math.min(detection.consecutiveDiscoveryFailures + 1, MOST_COUNTED_FAILURES)
        : 0;
    detection.value = found;
    if (accountId && this.machineDetections.get(accountId) === detection) {
      await this.files.writeMachineDetectionState(accountId, found);
    }
    return found;
  }

  private async detectMachineCredentials(
    accountId: string | null,
    env: Environment,
  ): Promise<MachineCredentialDetection> {
    const readSaved = async () =>
      accountId ? this.files.readMachineDetectionState(accountId) : null;
    const [claude, codex] = await Promise.all([
      detectClaude(env, this.homeFolder),
      detectCodex(accountId, env, this.homeFolder, readSaved),
    ]);
    return {
      claude,
      codex,
      available_connection_methods: connectionMethods(env),
      checked_at: new Date().toISOString(),
    };
  }

  private async readGrounds(accountId: string | null, env: Environment): Promise<Grounds> {
    const digestOf = async (paths: string[], ...texts: string[]) => {
      const digest = createHash('sha256');
      for (const text of texts) digest.update(text);
      for (const path of paths) {
        digest.update(path).update(await readFile(path).catch(() => 'unavailable'));
      }
      return digest.digest('hex');
    };
    const settings = Object.entries({ ...env, ...claudeTokens(env) });
    const [claudeFiles, others] = await Promise.all([
      digestOf(claudeCredentialFiles(this.homeFolder)),
      digestOf(
        [codexAuthPath(env, this.homeFolder)],
        JSON.stringify(await readCodexSignIn(accountId, env)),
        JSON.stringify(settings.sort(([one], [other]) => one.localeCompare(other))),
      ),
    ]);
    return { claudeFiles, others };
  }
}
