/*
 * Shows the reviewer personas in a filterable list beside a panel with either the selected
 * persona's details or a form. The store owns the loaded list, the selection, the form and the
 * error, while the page holds the filter and the persona waiting for a delete confirmation. Clicks
 * call the store, the store publishes a new snapshot, and the page renders again from it. An open
 * form takes the place of the details, so the two don't appear together.
 */
import { Plus, TriangleAlert, X } from 'lucide-react';
import { useEffect, useState, useSyncExternalStore } from 'react';
import { Button, ConfirmDialog, classNames, Icon, IconButton, Switch } from '../kit';
import { PersonaDetail, PersonaSourceBadge } from './persona-detail';
import { PersonaEditor } from './persona-editor';
import type { ReviewerPersona } from './personas-client';
import { PersonasStore } from './personas-store';
import './agents-page.css';

const filters = { all: 'All', builtin: 'Built-in', custom: 'Custom', cloned: 'Cloned' };
type Filter = keyof typeof filters;

/**
 * Curried so that the same predicate serves the list and the count in each option. With the
 * sources builtin, custom and custom, 'custom' counts 2 and 'all' counts 3.
 */
const matchesFilter = (filter: Filter) => (persona: ReviewerPersona) =>
  filter === 'all' || persona.source === filter;

interface PersonaEntryProps {
  persona: ReviewerPersona;
  isSelected: boolean;
  onSelect(): void;
  onToggle(): void;
}

/**
 * The select button and the switch are siblings, so flipping the switch doesn't select the
 * persona. The entry keeps no state of its own: the switch follows the persona's enabled value,
 * which changes when the store receives the toggled persona.
 */
function PersonaEntry({ persona, isSelected, onSelect, onToggle }: PersonaEntryProps) {
  const { name, source, enabled } = persona;
  return (
    <li className={classNames('agents-page__entry', isSelected && 'is-selected')}>
      <button type="button" aria-current={isSelected ? 'true' : undefined} onClick={onSelect}>
        <span>{name}</span>
        <PersonaSourceBadge source={source} />
        {!enabled && <small>disabled</small>}
      </button>
      <Switch checked={enabled} aria-label={`Use ${name} for reviews`} onCheckedChange={onToggle} />
    </li>
  );
}

/** The page with the personas that review product requirement documents. */
export function AgentsPage() {
  // The function form keeps later renders from creating another store. The store, with any unsaved
  // form, lives as long as the mounted page.
  const [desk] = useState(() => new PersonasStore());
  const state = useSyncExternalStore(desk.state.subscribe, desk.state.getSnapshot);
  // The void keeps the promise from becoming the effect's return value, which React would take for
  // a cleanup function.
  useEffect(() => void desk.load(), [desk]);
  const [filter, setFilter] = useState<Filter>('all');
  const [removed, setRemoved] = useState<ReviewerPersona | null>(null);
  const { personas, selectedId, form, isSaving, error } = state;

  // Null means not loaded yet, whereas an empty list goes on to the full page. Hooks must stay
  // above this return, because React needs them in the same order on each render.
  if (!personas) return <main className="sheet agents-page__loading">Loading personas...</main>;
  const visiblePersonas = personas.filter(matchesFilter(filter));
  // Searches all personas instead of the visible ones, so the details stay open when the filter
  // hides the entry.
  const selected = personas.find(({ id }) => id === selectedId);
  return (
    <main className="sheet agents-page">
      <header className="agents-page__header">
        <h1>Agents</h1>
        <p>Configure reviewer personas for PRD reviews</p>
      </header>
      {error && (
        <p className="agents-page__error" role="alert">
          <Icon icon={TriangleAlert} size={16} />
          <span>{error}</span>
          <IconButton icon={X} title="Dismiss" onClick={desk.dismissError} />
        </p>
      )}
      <div className="agents-page__toolbar">
        <Button size="sm" onClick={desk.startNew}>
          <Icon icon={Plus} size={14} />
          New Persona
        </Button>
        <select
          aria-label="Show personas"
          value={filter}
          onChange={(event) => setFilter(event.target.value as Filter)}
        >
          {Object.entries(filters).map(([value, label]) => (
            <option key={value} value={value}>
              {label} ({personas.filter(matchesFilter(value as Filter)).length})
            </option>
          ))}
        </select>
      </div>
      <div className="agents-page__columns">
        <ul className="agents-page__list">
          {visiblePersonas.map((persona) => (
            <PersonaEntry
              key={persona.id}
              persona={persona}
              isSelected={persona.id === selectedId}
              onSelect={() => desk.select(persona.id)}
              onToggle={() => void desk.toggle(persona)}
            />
          ))}
          {visiblePersonas.length === 0 && personas.length > 0 && (
            <li>No personas match the filter.</li>
          )}
        </ul>
        <div className="agents-page__detail">
          {form && (
            <PersonaEditor
              title={selected ? `Edit: ${selected.name}` : 'New Persona'}
              form={form}
              onChange={desk.write}
              onSave={() => void desk.save()}
              onCancel={desk.cancel}
              saving={isSaving}
            />
          )}
          {!form && selected && (
            <PersonaDetail
              persona={selected}
              onEdit={() => desk.startEditing(selected)}
              onClone={() => void desk.clone(selected)}
              onDelete={() => setRemoved(selected)}
            />
          )}
          {!form && !selected && <p>Select a persona to view details</p>}
        </div>
      </div>
      <ConfirmDialog
        open={removed !== null}
        title="Delete persona?"
        description="This will permanently delete this custom persona. You can't undo this."
        confirmLabel="Delete"
        intent="danger"
        onCancel={() => setRemoved(null)}
        onConfirm={() => {
          // The closure still holds the persona from this render, so the next line can delete it
          // although the dialog's state is already cleared.
          setRemoved(null);
          if (removed) void desk.remove(removed);
        }}
      />
    </main>
  );
}
