/*
 * Checks which nodes and names the layout keeps, using synthetic nodes that are equal except for
 * the fields a case overrides.
 */
import { expect, test } from 'vitest';
import { placed, type GraphNode } from './over-time';

const node = (id: number, fields: Partial<GraphNode> = {}): GraphNode => ({
  id: String(id),
  label: `很长的名字第${id}号`,
  x: 0.5,
  y: 0.5,
  r: 0.01,
  ...fields,
});

test('the twelve largest nodes of the graph are drawn, and of equal ones the first', () => {
  // Node 19 comes last but has the largest radius, so it takes one of the twelve places and pushes
  // out node 11.
  const nodes = Array.from({ length: 20 }, (_, id) => node(id, id === 19 ? { r: 0.02 } : {}));
  expect(placed(nodes).map(({ node: { id } }) => id)).toEqual(['0', '1', '2', '3', '4', '5', '6', '7', '8', '9', '10', '19']);
});

test('a name without room in the graph is left out, but not its node', () => {
  const names = (...nodes: GraphNode[]) => placed(nodes).map(({ name }) => name?.text);
  expect(names(node(0), node(1, { y: 0 }))).toEqual(['很长的名字第', undefined]);
  // Nodes 0 and 2 share a height and nearly a column, so their names would overlap.
  expect(names(node(0, { y: 0.4 }), node(1, { y: 0.8 }), node(2, { x: 0.52, y: 0.4 }))).toEqual(['很长的名字第', '很长的名字第', undefined]);
});
