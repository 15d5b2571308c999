import { createHash } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import type { Environment } from '../../../../base/common/setting-names';
import type { MachineCredentialDetection } from '../../../shared/channels/credentials';
import { CONNECTION_METHODS } from '../../backend/credentials/credential-records';
import type { MachineStateFiles } from '../machine-state-files';
import { claudeCredentialFiles, claudeTokens, detectClaude } from './detect-claude';
import { codexAuthPath, detectCodex, readCodexSignIn } from './detect-codex';
import { canReuseMachineDetection } from './reuse-detection';

interface Detection {
  /** Of all that the detection depends on. */
  key: string;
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
    const key = await this.machineDetectionKey(accountId, env);
    const known = this.machineDetections.get(accountId);
    const isSame = known?.key === key;
    if (isSame && known.pending) return known.pending;
    const failures = isSame ? known.consecutiveDiscoveryFailures : 0;
    if (isSame && !force && known.value) {
      if (canReuseMachineDetection(known.value, Date.now(), failures)) return known.value;
    }
    const detection: Detection = {
      key,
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
    // Signed in or out meanwhile: what was found is of before.
    if ((await this.machineDetectionKey(accountId, env)) !== detection.key) {
      detection.pending = null;
      return this.getMachineCredentials(accountId, env);
    }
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
      available_connection_methods: CONNECTION_METHODS,
      checked_at: new Date().toISOString(),
    };
  }

  private async machineDetectionKey(accountId: string | null, env: Environment): Promise<string> {
    const digest = createHash('sha256');
    digest.update(JSON.stringify(await readCodexSignIn(accountId, env)));
    const settings = Object.entries({ ...env, ...claudeTokens(env) });
    digest.update(JSON.stringify(settings.sort(([one], [other]) => one.localeCompare(other))));
    const files = [codexAuthPath(env, this.homeFolder), ...claudeCredentialFiles(this.homeFolder)];
    const contents = await Promise.all(
      files.map((path) => readFile(path).catch(() => 'unavailable')),
    );
    for (const [place, content] of contents.entries()) {
      digest.update(files[place] ?? '').update(content);
    }
    return digest.digest('hex');
  }
}
