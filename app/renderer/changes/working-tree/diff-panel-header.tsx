/*
 * Renders the bar above the diff from values that its parent owns. The query, the source and the
 * view mode come in as props, and each change goes back out through a callback, so the bar shows
 * it only after the parent has rendered again. The only state kept here is whether the source menu
 * is open and which button it belongs to.
 */
import { ChevronDown, Columns2, Rows2, Search, X } from 'lucide-react';
import { useId, useRef, useState } from 'react';
import {
  Button,
  classNames,
  DiffStat,
  Icon,
  IconButton,
  Input,
  PickerItem,
  PickerPanel,
} from '../../kit';
import type { WorkingTreeDiffState } from './use-working-tree-diff';
import type { WorkingTreeDiffFile } from './working-tree-diff';
import type { DiffSourceMode } from './working-tree-loader';

/**
 * The menu lists the sources in the order of these keys, and the same labels appear on the button.
 */
const SOURCES: Record<DiffSourceMode, string> = { unstaged: 'Unstaged', staged: 'Staged' };
const MENU_WIDTH = 140;

function DiffSourceMenu({ mode, setMode }: Pick<WorkingTreeDiffState, 'mode' | 'setMode'>) {
  // The button is held in state rather than in a ref, because setting it renders again, and only
  // then does the panel receive the element that it refers to.
  const [button, setButton] = useState<HTMLButtonElement | null>(null);
  const [isOpen, setIsOpen] = useState(false);
  const menuId = useId();
  return (
    <>
      <Button
        ref={setButton}
        variant="ghost"
        size="sm"
        aria-label={`Diff source: ${SOURCES[mode]}`}
        aria-haspopup="menu"
        aria-expanded={isOpen}
        aria-controls={isOpen ? menuId : undefined}
        onClick={() => setIsOpen(!isOpen)}
      >
        {SOURCES[mode]}
        <Icon
          icon={ChevronDown}
          size={14}
          className={classNames('diff-panel__chevron', isOpen && 'is-open')}
        />
      </Button>
      <PickerPanel
        id={menuId}
        open={isOpen}
        onClose={() => setIsOpen(false)}
        referenceElement={button}
        minWidth={MENU_WIDTH}
        ariaLabel="Diff source"
      >
        {(Object.keys(SOURCES) as DiffSourceMode[]).map((source) => (
          <PickerItem
            key={source}
            role="menuitemradio"
            aria-checked={source === mode}
            selected={source === mode}
            onClick={() => {
              // Picking the source that is already checked also closes the menu.
              setIsOpen(false);
              setMode(source);
            }}
          >
            {SOURCES[source]}
          </PickerItem>
        ))}
      </PickerPanel>
    </>
  );
}

/**
 * Only exactly 1 takes the singular, so 0 gives "0 matches". Large numbers are grouped as is usual
 * in the user's locale.
 */
const counted = (count: number, one: string, many: string) =>
  `${count.toLocaleString()} ${count === 1 ? one : many}`;

interface DiffPanelHeaderProps
  extends Pick<WorkingTreeDiffState, 'mode' | 'setMode' | 'viewMode' | 'setViewMode'> {
  files: readonly WorkingTreeDiffFile[];
  query: string;
  onQueryChange(query: string): void;
  matchCount: number;
}

/** Shows the number of changes, the search field, and the buttons for the source and the view mode. */
export function DiffPanelHeader(props: DiffPanelHeaderProps) {
  const { files, query, onQueryChange, matchCount, viewMode, setViewMode } = props;
  const field = useRef<HTMLInputElement>(null);
  const sum = (count: 'additions' | 'deletions') =>
    files.reduce((total, file) => total + file[count], 0);
  // A query of nothing but spaces doesn't count as a search, so no number of matches appears. The
  // clear button checks the untrimmed query and is still shown, so that the spaces can be removed.
  const isSearching = query.trim() !== '';
  return (
    <header className="diff-panel__header">
      <DiffSourceMenu {...props} />
      {files.length > 0 && (
        <span className="diff-panel__count">{counted(files.length, 'file', 'files')}</span>
      )}
      <DiffStat additions={sum('additions')} deletions={sum('deletions')} />
      <div className={classNames('diff-panel__search', isSearching && 'is-active')}>
        <Icon icon={Search} size={14} />
        <Input
          ref={field}
          type="text"
          placeholder="Search"
          aria-label="Search diff"
          value={query}
          onChange={({ target }) => onQueryChange(target.value)}
        />
        {isSearching && (
          <span
            role="status"
            aria-label={counted(matchCount, 'match', 'matches')}
            className="diff-panel__matches"
          >
            {matchCount.toLocaleString()}
          </span>
        )}
        {query && (
          <IconButton
            icon={X}
            size={12}
            title="Clear search"
            onClick={() => {
              onQueryChange('');
              // The clear button disappears once the query is empty and would take the focus with
              // it, so the focus moves to the field, where the user can type the next search.
              field.current?.focus();
            }}
          />
        )}
      </div>
      {viewMode === 'split' ? (
        <IconButton
          icon={Rows2}
          title="Switch to unified view"
          onClick={() => setViewMode('unified')}
        />
      ) : (
        <IconButton
          icon={Columns2}
          title="Switch to split view"
          onClick={() => setViewMode('split')}
        />
      )}
    </header>
  );
}
