import { createHash } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import type { Environment } from '../../../../base/common/setting-names';
import type { MachineCredentialDetection } from '../../../shared/channels/credentials';
import { getAiConnectionMethods } from '../../backend/credentials/credential-records';
import type { SignInDetectionStorage } from '../detected-sign-in-files';
import { detectClaude, getClaudeCredentialPaths, getClaudeTokenVariables } from './detect-claude';
import { detectCodex, getCodexAuthPath, readSavedChatGptSignIn } from './detect-codex';
import { canReuseMachineDetection } from './reuse-detection';

/**
 * Hashes of all files and settings that influence which sign-ins are detected. If they are unchanged, a recent result
 * is still valid.
 */
interface DetectionInputs {
  claudeFiles: string;
  others: string;
}

interface Detection {
  inputs: DetectionInputs;
  value: MachineCredentialDetection | null;
  pending: Promise<MachineCredentialDetection> | null;
  consecutiveDiscoveryFailures: number;
}

const MAX_COUNTED_FAILURES = 4;

/**
 * Detects the provider sign-ins on this computer that agents can use. Concurrent calls for the same account
 * share one detection. Its result is reused as long as it is recent and the files and settings it depends on
 * are unchanged.
 */
export class MachineCredentials {
  private readonly machineDetections = new Map<string | null, Detection>();

  constructor(
    private readonly homeFolder: string,
    private readonly files: Pick<
      SignInDetectionStorage,
      'readMachineDetectionState' | 'writeMachineDetectionState'
    >,
  ) {}

  async getMachineCredentials(
    accountId: string | null,
    env: Environment,
    force = false,
  ): Promise<MachineCredentialDetection> {
    const grounds = await this.hashInputs(accountId, env);
    const latest = this.machineDetections.get(accountId);
    const previousDetection = latest?.inputs.others === grounds.others ? latest : null;
    if (previousDetection?.pending) return previousDetection.pending;
    const failures = previousDetection?.consecutiveDiscoveryFailures ?? 0;
    if (
      !force &&
      previousDetection?.value &&
      previousDetection.inputs.claudeFiles === grounds.claudeFiles
    ) {
      if (canReuseMachineDetection(previousDetection.value, Date.now(), failures))
        return previousDetection.value;
    }
    const detection: Detection = {
      inputs: grounds,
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

  /**
   * Returns how Claude Code and Codex are signed in on this computer. The cloud service needs this information to
   * choose a model. Checks the sign-ins again if the list of Codex models couldn't be loaded the last time.
   */
  async getRoutingMachineCredentials(
    accountId: string,
    env: Environment,
  ): Promise<MachineCredentialDetection> {
    const lastDetection = this.machineDetections.get(accountId)?.value;
    const hasFailed = lastDetection?.codex.model_discovery_status === 'failed';
    return this.getMachineCredentials(accountId, env, hasFailed);
  }

  private async detect(
    accountId: string | null,
    env: Environment,
    detection: Detection,
  ): Promise<MachineCredentialDetection> {
    const signIns = await this.detectMachineCredentials(accountId, env);
    let grounds = await this.hashInputs(accountId, env);
    if (grounds.claudeFiles !== detection.inputs.claudeFiles) {
      signIns.claude = await detectClaude(env, this.homeFolder);
      grounds = await this.hashInputs(accountId, env);
    }
    if (grounds.others !== detection.inputs.others) {
      detection.pending = null;
      return this.getMachineCredentials(accountId, env);
    }
    detection.inputs = grounds;
    const { model_discovery_status: status } = signIns.codex;
    detection.consecutiveDiscoveryFailures =
      status === 'failed' || status === 'cached'
        ? Math.min(detection.consecutiveDiscoveryFailures + 1, MAX_COUNTED_FAILURES)
        : 0;
    detection.value = signIns;
    if (accountId && this.machineDetections.get(accountId) === detection) {
      await this.files.writeMachineDetectionState(accountId, signIns);
    }
    return signIns;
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
      available_connection_methods: getAiConnectionMethods(env),
      checked_at: new Date().toISOString(),
    };
  }

  private async hashInputs(accountId: string | null, env: Environment): Promise<DetectionInputs> {
    const digestOf = async (paths: string[], ...texts: string[]) => {
      const digest = createHash('sha256');
      for (const text of texts) digest.update(text);
      for (const path of paths) {
        digest.update(path).update(await readFile(path).catch(() => 'unavailable'));
      }
      return digest.digest('hex');
    };
    const settings = Object.entries({ ...env, ...getClaudeTokenVariables(env) });
    const [claudeFiles, others] = await Promise.all([
      digestOf(getClaudeCredentialPaths(this.homeFolder)),
      digestOf(
        [getCodexAuthPath(env, this.homeFolder)],
        JSON.stringify(await readSavedChatGptSignIn(accountId, env)),
        JSON.stringify(settings.sort(([a], [b]) => a.localeCompare(b))),
      ),
    ]);
    return { claudeFiles, others };
  }
}
