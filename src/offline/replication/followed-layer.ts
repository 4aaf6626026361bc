import { inSpareTime } from '../../platform/line/spare-work.ts';
import { attributesOf } from '../../resources/metadata.ts';
import type { Resource } from '../../resources/resource.ts';
import { dropMoved, fillFields, followLayer, type Target } from './layer-changes.ts';
import type { ReplicatedTable } from './replicated-table.ts';

/**
 * Sees to it that a table has the fields of its layer, once in each start of the app and when a page has brought a new one, and no
 * records that have left its part of the layer.
 */
export class FollowedLayer {
  /** The table has the fields of its layer. */
  private isFollowed = false;
  /** The rest of the app has yet to hear of them. */
  private hasNewFields = false;
  private readonly knownFields = new Set<string>();
  /** What the table should hold has been compared with what it holds: once in each start. */
  private isCompared = false;
  private following: Promise<void> | null = null;

  constructor(private readonly table: ReplicatedTable) {}

  /** The table is about to be made of what has just been asked for. */
  noteDescribed(): void {
    this.isFollowed = true;
  }

  async follow(target: Target): Promise<void> {
    if (this.isFollowed) return;
    const { table } = this;
    const { metadata } = table;
    this.following ??= followLayer(table, target).finally(() => {
      this.following = null;
    });
    await this.following;
    this.isFollowed = true;
    this.hasNewFields ||= table.metadata !== metadata;
  }

  /** Has all records follow, while nobody needs the line. Gives the ids of those that the table has no longer. */
  async catchUp(resource: Resource, target: Target): Promise<string[]> {
    const { table } = this;
    if (!this.isFollowed) await inSpareTime(() => this.follow(target));
    this.tellFields(resource);
    await fillFields(table, target);
    if (this.isCompared) return [];
    const moved = await dropMoved(table, target);
    this.isCompared = true;
    return moved;
  }

  /** Forms store what the layer has fields for. Before the edits have gone out, it still names those that are lost. */
  private tellFields(resource: Resource): void {
    const { metadata } = this.table;
    if (!this.hasNewFields || !metadata) return;
    this.hasNewFields = false;
    metadata.Permissions ??= resource.getMetadata()?.Permissions;
    resource.describeBy(metadata);
  }

  /** A page may bring a field that the layer has got since. What its description never names is asked about once. */
  noteFields(names: string[]): void {
    for (const { name } of attributesOf(this.table.metadata ?? null)) this.knownFields.add(name);
    const isNews = names.some((name) => !name.startsWith('_') && !this.knownFields.has(name));
    if (isNews) this.isFollowed = false;
    for (const name of names) this.knownFields.add(name);
  }
}
