import type {FirstFrameCurtain, RegionalCoverage, TilePriority} from '../map-data/regional-startup.ts';

/** What a start of the regional city leaves running until its map goes. */
export class RegionalStart {
  priority: TilePriority | null = null;
  curtain: FirstFrameCurtain | null = null;
  coverage: RegionalCoverage | null = null;
  /** The buildings are still those of the coarse tiles. */
  showsOverview = false;

  get curtained(): boolean {
    return this.curtain?.waiting ?? false;
  }

  stopRegionalCoverage(): void {
    this.curtain?.destroy();
    this.coverage?.destroy();
    this.priority?.destroy();
    this.curtain = null;
    this.coverage = null;
    this.priority = null;
    this.showsOverview = false;
  }
}
