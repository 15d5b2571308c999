interface Page {
  page: number;
  limit: number;
}

/**
 * Creates one page of a list. `itemsFromPageStart` begins with the first item of this page. If more pages follow, this
 * list must contain at least one item more than fits on a page.
 */
export function createPage<Item>(itemsFromPageStart: Item[], { page, limit }: Page) {
  const truncated = itemsFromPageStart.length > limit;
  return {
    items: itemsFromPageStart.slice(0, limit),
    truncated,
    next_page: truncated ? page + 1 : null,
  };
}

export const createPageFromAllItems = <Item>(items: Item[], page: Page) =>
  createPage(items.slice((page.page - 1) * page.limit), page);
