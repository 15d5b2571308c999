import { setTimeout as sleep } from 'node:timers/promises';
import type { OpenTurn, ServiceToRuntime } from '../../runtime-link';
import type { CheckoutDescription } from './checkout-state';
import { ConversationMemory } from './memory/conversation-memory';
import { RunningTurn, type TurnServices, type TurnStart } from './running-turn';
import type { TurnReporter } from './turn-reporter';

const REMEMBERED_CONTEXTS = 100;
/**
 * The time limit for ending the turns when the user quits. It is short, because the desktop doesn't close until this
 * process has ended.
 */
const LONGEST_LEAVE_MS = 400;

/**
 * The turns that the cloud service has assigned to this runtime. Each turn runs once, and is kept until its last report
 * is stored.
 */
export class ConversationTurns {
  readonly #services: TurnServices;
  /** The running turns, by conversation ID. Each conversation has at most one. */
  readonly #active = new Map<string, { turn: RunningTurn; ended: Promise<void> }>();
  /** The reporters of all turns whose last report isn't stored in the cloud service yet, by command ID. */
  readonly #reporters = new Map<string, TurnReporter>();
  readonly #checkoutStates = new Map<string, CheckoutDescription>();
  #isEnding = false;

  constructor(services: TurnServices) {
    this.#services = services;
  }

  running(): OpenTurn[] {
    return [...this.#reporters.values()].map(({ turn, steeredBy }) => ({
      ...turn,
      steering_command_ids: [...steeredBy],
    }));
  }

  /**
   * Stores the state of the checkout at the time when a prompt was sent. The model gets it when the prompt's turn
   * starts.
   */
  rememberCheckoutState(commandId: string, state: CheckoutDescription): void {
    this.#checkoutStates.set(commandId, state);
    for (const oldest of this.#checkoutStates.keys()) {
      if (this.#checkoutStates.size <= REMEMBERED_CONTEXTS) break;
      this.#checkoutStates.delete(oldest);
    }
  }

  receive(message: ServiceToRuntime): void {
    switch (message.type) {
      case 'registered':
        // Revokes all permanent permissions of collaborators, because some of them may have left the chat while this
        // process was disconnected.
        this.#services.permissions.forgetGuests();
        for (const reporter of this.#reporters.values()) reporter.sendLastReportAgain();
        break;
      case 'turn.start':
        this.#start(message);
        break;
      case 'turn.steer':
        this.#find(message.conversation_id, message.command_id)?.steer(message);
        break;
      case 'turn.stop':
        this.#find(message.conversation_id, message.command_id)?.stop(message.reason);
        break;
      case 'conversation.deleted':
        void this.#forget(message.conversation_id);
        break;
      case 'conversation.archived':
        void this.#services.tasks.stopAll(message.conversation_id);
        break;
      case 'conversation.permissions':
        this.#services.permissions.setMode(message.conversation_id, message.permission_mode);
        break;
      case 'guest.left':
        this.#services.permissions.forgetGuest(message.user_id);
        break;
      case 'turn.stored':
        if (this.#reporters.get(message.command_id)?.stored(message.revision)) {
          this.#reporters.delete(message.command_id);
        }
        break;
    }
  }

  /**
   * Stops a turn at once, because the user has stopped it on this desktop. The cloud service learns this from the
   * turn's last report.
   */
  cancel(conversationId: string, commandId: string): { commandId: string; calls: number } | null {
    const turn = this.#find(conversationId, commandId);
    if (!turn) return null;
    const calls = turn.runningCalls;
    turn.stop('canceled');
    return { commandId: turn.commandId, calls };
  }

  /** Prevents new turns from starting, because the user is about to quit or sign out. */
  preventNewTurns(): void {
    this.#isEnding = true;
  }

  /** Ends all turns because the user quits or signs out, and gives this reason in their last reports. */
  async endAllForUserExit(): Promise<void> {
    this.preventNewTurns();
    const active = [...this.#active.values()];
    for (const { turn } of active) turn.endForUserExit();
    const patience = sleep(LONGEST_LEAVE_MS, undefined, { ref: false });
    await Promise.race([Promise.all(active.map(({ ended }) => ended)), patience]);
  }

  #find(conversationId: string, commandId: string): RunningTurn | undefined {
    const turn = this.#active.get(conversationId)?.turn;
    return !commandId || turn?.commandId === commandId ? turn : undefined;
  }

  async #forget(conversationId: string): Promise<void> {
    // Waits until the chat's turn has ended. Although it was stopped, it may still be writing to the files that are
    // deleted below.
    await this.#active.get(conversationId)?.ended.catch(() => {});
    await this.#services.tasks.forget(conversationId);
    await ConversationMemory.forget(this.#services.memory, conversationId);
    await this.#services.attachedTexts.remove(conversationId);
  }

  #start(start: TurnStart): void {
    if (this.#isEnding) return;
    const { command_id, conversation_id } = start.command;
    const known = this.#reporters.get(command_id);
    if (known) {
      known.sendLastReportAgain();
      return;
    }
    const previousTurn = this.#active.get(conversation_id)?.ended;
    const checkoutState = this.#checkoutStates.get(command_id);
    this.#checkoutStates.delete(command_id);
    const turn = new RunningTurn(start, this.#services);
    this.#reporters.set(command_id, turn.reporter);
    const ended = turn.run(previousTurn, checkoutState).finally(() => {
      if (this.#active.get(conversation_id)?.turn === turn) this.#active.delete(conversation_id);
    });
    this.#active.set(conversation_id, { turn, ended });
  }
}
