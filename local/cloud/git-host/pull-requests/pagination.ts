interface Page {
  page: number;
  limit: number;
}

/**
 * Creates a page of a list from its items. `items` begins with the first item of this page. If there is a next page,
 * `items` must also contain at least one item of that page.
 */
export function createPage<Item>(items: Item[], { page, limit }: Page) {
  const truncated = items.length > limit;
  return { items: items.slice(0, limit), truncated, next_page: truncated ? page + 1 : null };
}

export const createPageFromAll = <Item>(items: Item[], page: Page) =>
  createPage(items.slice((page.page - 1) * page.limit), page);
