interface Page {
  page: number;
  limit: number;
}

/**
 * Creates a page of a list from its items. `itemsFromPageStart` begins with the first item of this page. If there is a next page,
 * `itemsFromPageStart` must also contain at least one item of that page.
 */
export function createPage<Item>(itemsFromPageStart: Item[], { page, limit }: Page) {
  const truncated = itemsFromPageStart.length > limit;
  return {
    items: itemsFromPageStart.slice(0, limit),
    truncated,
    next_page: truncated ? page + 1 : null,
  };
}

export const createPageFromAll = <Item>(items: Item[], page: Page) =>
  createPage(items.slice((page.page - 1) * page.limit), page);
