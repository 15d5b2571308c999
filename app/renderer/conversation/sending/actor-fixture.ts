/*
 * Plays the receiving side of prompt sending from a list of scripted outcomes. `send` uses one
 * outcome for each attempt and either throws or stores the command in `held`. `probe` answers from
 * `held`, so a sender can find out whether a command arrived although its reply was lost.
 */
import type { ActorCommand } from '../../services/cloud/actors/actor-records';
import type { AcceptedCommand } from '../../services/cloud/actors/collaborator-prompt';
import { RuntimeAdmissionError } from '../../services/cloud/errors/runtime-admission-error';
import { record } from '../actor/actor-records-fixture';
import type { SubmissionProbeOutcome } from '../actor/probe-submission-outcome';
import { accountChanged } from './sending-page';

export type SendOutcome =
  | 'accepted'
  | 'held up'
  | 'lost before it arrived'
  | 'lost after it arrived'
  | 'refused'
  | 'refused until sign-in'
  | 'refused for now'
  | 'moved'
  | 'bound to a former checkout'
  | 'signed out';

/**
 * Both lost outcomes throw this same error, so only a probe can tell them apart.
 */
const lost = () => Object.assign(new Error('socket hang up'), { code: 'ECONNRESET' });

/**
 * Simulates the conversation actor, which receives a chat's commands in the cloud service. If a command arrives several
 * times, it is stored only once.
 */
export class SimulatedActor {
  readonly held: ActorCommand[] = [];
  attempts = 0;
  canBeAsked = true;
  forgotten: string[] = [];
  canceled: string[] = [];
  letThrough = () => {};
  /**
   * Must come after `letThrough`. The promise runs its callback at once, and a later initializer
   * would overwrite the resolver. All held-up sends share this promise, so once it is resolved,
   * later ones hardly wait.
   */
  private readonly wayIsFree = new Promise<void>((resolve) => {
    this.letThrough = resolve;
  });
  constructor(private readonly fates: SendOutcome[]) {}

  send = async (sent: ActorCommand): Promise<AcceptedCommand> => {
    // The last outcome repeats. With two outcomes, attempts 0, 1 and 2 use the indexes 0, 1 and 1.
    // An empty list gives undefined, which is treated as accepted.
    const fate = this.fates[Math.min(this.attempts++, this.fates.length - 1)];
    if (fate === 'held up') await this.wayIsFree;
    // Checked after the wait, so that a command canceled while it is held up is refused once it is
    // let through.
    if (this.canceled.includes(sent.command_id)) {
      throw new RuntimeAdmissionError('Stopped.', false, 'runtime_admission_cancelled');
    }
    if (fate === 'lost before it arrived') throw lost();
    if (fate === 'refused') throw Object.assign(new Error('Too long.'), { code: 'context_length' });
    if (fate === 'refused until sign-in') {
      throw Object.assign(new Error('Expired.'), { code: 'auth_required' });
    }
    if (fate === 'refused for now') {
      throw Object.assign(new Error('No route.'), { code: 'sidecar_backend_unavailable' });
    }
    const code = 'conversation_actor_host_mismatch';
    if (fate === 'moved') {
      throw new RuntimeAdmissionError('This chat now runs elsewhere.', false, code);
    }
    // Carries the same code as "moved" but is a plain `Error`, so the code alone doesn't
    // distinguish the two.
    if (fate === 'bound to a former checkout') throw Object.assign(new Error('No.'), { code });
    if (fate === 'signed out') throw accountChanged();
    // Stores the command before the reply can get lost. The outcomes that throw above leave `held`
    // unchanged.
    if (!this.held.some(({ command_id }) => command_id === sent.command_id)) this.held.push(sent);
    if (fate === 'lost after it arrived') throw lost();
    return {
      status: 'accepted',
      command_id: sent.command_id,
      actor_sequence: 1,
      message_id: 'user-1',
      assistant_message_id: 'answer-1',
    };
  };

  probe = async (_: string, commandId: string): Promise<SubmissionProbeOutcome> => {
    // Inconclusive even if the command is held, unlike "absent", which says that it never arrived.
    if (!this.canBeAsked) return { outcome: 'inconclusive' };
    const found = this.held.find(({ command_id }) => command_id === commandId);
    if (!found) return { outcome: 'absent' };
    const { snapshot, ...stored } = record(commandId, { command: found });
    return {
      outcome: 'present',
      acceptance: { duplicate: true, stored: { ...stored, latest_snapshot: snapshot } },
    };
  };

  /**
   * Only notes the ID. The command stays in `held`, so a later probe still finds it.
   */
  settlePromptSubmission = async (_: string, commandId: string) => {
    this.forgotten.push(commandId);
  };
}
