import { Button } from '../../kit';
import './search-history-bar.css';
import type { SearchHistory } from './use-search-history-window';

/**
 * A bar that tells the user that an older part of the conversation is shown. The bar has buttons for showing earlier,
 * later or the latest messages.
 */
export function SearchHistoryBar({ history }: { history: SearchHistory }) {
  const { window, loading, error } = history;
  if (!window && !loading && !error) return null;
  const status = loading ? 'Loading match…' : 'Viewing historical search match';
  const button = { variant: 'ghost', size: 'xs' } as const;
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset is only meant for forms
    <div className="search-history-bar" role="group" aria-label="Search history navigation">
      <span role="status">{error ?? status}</span>
      <Button {...button} disabled={loading || !window?.has_more_before} onClick={history.older}>
        Earlier
      </Button>
      <Button {...button} disabled={loading || !window?.has_more_after} onClick={history.newer}>
        Later
      </Button>
      <Button {...button} onClick={history.latest}>
        Return to latest
      </Button>
    </div>
  );
}
