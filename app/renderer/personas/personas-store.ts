/*
 * Holds the state behind the personas page and runs its requests. Each action publishes a new
 * state object, and each persona returned by the service is merged into the loaded list. The
 * selection and the form together define the mode: a form without a selection creates a persona,
 * and a form with one updates it. Failed requests end up as text in the error property instead of
 * rejecting.
 */
import { getFailureMessage } from '../services/cloud/errors/failure-text';
import { createSnapshotStore } from '../services/snapshot-store';
import { type PersonaForm, personasClient, type ReviewerPersona } from './personas-client';

/**
 * Shared by each new form. This works because writing replaces the form with a copy instead of
 * changing this object.
 */
export const emptyPersonaForm: PersonaForm = {
  name: '',
  perspective: '',
  focus_areas: [],
  signal_keywords: [],
  review_criteria: [],
  owns: [],
  does_not_own: [],
  expertise_description: '',
  review_methodology: '',
};

interface PersonasState {
  /** The account's personas, or null until they are loaded. */
  personas: ReviewerPersona[] | null;
  selectedId: string | null;
  form: PersonaForm | null;
  isSaving: boolean;
  error: string | null;
}

/**
 * Drops the properties that can't be edited and keeps all others, so a new read-only property of a
 * persona must be listed here too, or it would be sent when saving. The deep copy keeps the form
 * from sharing arrays with the list.
 */
const formOf = ({
  id: _id,
  source: _source,
  enabled: _enabled,
  is_mutable: _isMutable,
  cloned_from: _origin,
  ...form
}: ReviewerPersona): PersonaForm => structuredClone(form);

/**
 * Manages the personas of one account. Also stores which persona is selected, and the contents of the form for editing
 * a persona.
 */
export class PersonasStore {
  readonly state = createSnapshotStore<PersonasState>({
    personas: null,
    selectedId: null,
    form: null,
    isSaving: false,
    error: null,
  });

  async load(): Promise<void> {
    // A failure is caught inside, so the line after this one runs in either case.
    await this.attempt('Failed to load personas', async () =>
      this.change({ personas: await personasClient.listPersonas() }),
    );
    // Ends the loading state even after a failure, so that the user can create personas anyway.
    this.state.publish((state) => ({ ...state, personas: state.personas ?? [] }));
  }

  /**
   * These actions are arrow functions because the page passes some of them directly as event
   * handlers, where a method would lose its this. Selecting a persona also discards an open form.
   */
  select = (selectedId: string | null) => this.change({ selectedId, form: null });
  startNew = () => this.change({ selectedId: null, form: emptyPersonaForm });
  startEditing = (persona: ReviewerPersona) =>
    this.change({ selectedId: persona.id, form: formOf(persona) });
  write = (changes: Partial<PersonaForm>) =>
    this.state.publish((state) => ({
      ...state,
      // Ignores changes while the form is being saved.
      form: state.form && !state.isSaving ? { ...state.form, ...changes } : state.form,
    }));
  cancel = () => this.change({ form: null });
  dismissError = () => this.change({ error: null });

  async save(): Promise<void> {
    // Keeps the form object that is being sent. Writing is ignored during the save, so a different
    // object afterwards means that the user canceled or opened another form.
    const { form, selectedId } = this.state.getSnapshot();
    if (!form?.name || !form.perspective) {
      return this.change({ error: 'Name and perspective are required' });
    }
    this.change({ isSaving: true, error: null });
    try {
      const persona = await (selectedId
        ? personasClient.updatePersona(selectedId, form)
        : personasClient.createPersona(form));
      this.storePersona(persona);
      // After saving, selects the persona, unless the user has opened another one in the meantime.
      if (this.state.getSnapshot().form === form) this.select(persona.id);
    } catch (error) {
      // The form stays open with its contents, so the user can try again.
      this.change({ error: getFailureMessage(error, 'Failed to save') });
    }
    this.change({ isSaving: false });
  }

  toggle = ({ id }: ReviewerPersona) =>
    this.attempt('Failed to toggle persona', async () =>
      this.storePersona(await personasClient.togglePersona(id)),
    );

  clone = ({ id }: ReviewerPersona) =>
    this.attempt('Failed to clone persona', async () => {
      const persona = await personasClient.clonePersona(id);
      this.storePersona(persona);
      // A mutable copy opens in the form right away, while any other copy can only be shown.
      if (persona.is_mutable) this.startEditing(persona);
      else this.select(persona.id);
    });

  remove = ({ id }: ReviewerPersona) =>
    this.attempt('Failed to delete persona', async () => {
      await personasClient.deletePersona(id);
      // Resets the selection and the form only if the deleted persona is still the selected one.
      // Otherwise the condition is false, and spreading false adds nothing.
      this.state.publish((state) => ({
        ...state,
        personas: state.personas?.filter((persona) => persona.id !== id) ?? null,
        ...(state.selectedId === id && { selectedId: null, form: null }),
      }));
    });

  private change(changes: Partial<PersonasState>): void {
    this.state.publish((state) => ({ ...state, ...changes }));
  }

  /** Replaces the persona in the list, or adds it at the end. */
  private storePersona(persona: ReviewerPersona): void {
    // Keeps the order of the list: with a and b loaded, storing a new b gives a and the new b,
    // while storing c gives a, b and c.
    const { personas } = this.state.getSnapshot();
    const isKnown = personas?.some(({ id }) => id === persona.id);
    this.change({
      personas: isKnown
        ? (personas?.map((known) => (known.id === persona.id ? persona : known)) ?? null)
        : [...(personas ?? []), persona],
    });
  }

  /**
   * Never rejects, so the page can call these actions without waiting for them. The user sees the
   * fixed text, and the cause goes to the console.
   */
  private async attempt(error: string, work: () => Promise<void>): Promise<void> {
    try {
      await work();
    } catch (cause) {
      console.error(error, cause);
      this.change({ error });
    }
  }
}
