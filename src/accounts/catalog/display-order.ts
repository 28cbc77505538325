import type { CatalogHouse, CatalogModel, HouseId } from './catalog.ts';

/** The families of a house, in the order in which they are shown. Those of other houses go by name. */
const FAMILIES: Partial<Record<HouseId, string[]>> = {
  claude: ['fable', 'mythos', 'opus', 'sonnet', 'haiku', 'claude'],
  openai: ['gpt', 'codex', 'mini'],
};

function _familyOf(houseId: HouseId, id: string, name: string): string {
  const words = `${id} ${name}`.toLowerCase();
  if (houseId === 'claude') return FAMILIES.claude?.find((family) => words.includes(family)) ?? 'claude';
  if (houseId !== 'openai') return id.toLowerCase().split(/[-/]/, 1).join();
  if (words.includes('mini')) return 'mini';
  return /codex|spark/.test(words) ? 'codex' : 'gpt';
}

/** "4.8" is 4.008, so that "4.10" stands above it. */
function _verKey(name: string, id: string): number {
  const [version = ''] = /\d[\d.]*/.exec(name || id) ?? [];
  return version.split('.').reduce((sum, part, place) => sum + Number(part) / 1000 ** place, 0);
}

/** Every model of the house, by family and newest first. A copy: the catalog keeps its own order. */
export function visibleModels({ id: houseId, models }: CatalogHouse): CatalogModel[] {
  const rows = models.map((model) => {
    const family = _familyOf(houseId, model.id, model.name);
    return { model, family, rank: FAMILIES[houseId]?.indexOf(family) ?? 0, version: _verKey(model.name, model.id) };
  });
  rows.sort(
    (a, b) =>
      a.rank - b.rank ||
      a.family.localeCompare(b.family) ||
      b.version - a.version ||
      a.model.name.localeCompare(b.model.name),
  );
  const shown = new Set<string>();
  return rows.map(({ model, family }) => {
    const key = `${family}\n${model.name.toLowerCase()}`;
    const name = shown.has(key) ? `${model.name} (${model.id})` : model.name;
    shown.add(key);
    return { ...model, name };
  });
}
