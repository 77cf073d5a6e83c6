/** Types for the one module of the package `ol-ext` that this app uses. */
declare module 'ol-ext/interaction/Transform.js' {
  import type Collection from 'ol/Collection.js'
  import type { Coordinate } from 'ol/coordinate.js'
  import type Feature from 'ol/Feature.js'
  import type MapBrowserEvent from 'ol/MapBrowserEvent.js'
  import type Pointer from 'ol/interaction/Pointer.js'
  import type BaseLayer from 'ol/layer/Base.js'
  import type Style from 'ol/style/Style.js'

  type Condition = (event: MapBrowserEvent) => boolean

  interface Options {
    layers?: BaseLayer[]
    condition?: Condition
    addCondition?: Condition
    hitTolerance?: number
    translateFeature?: boolean
    translate?: boolean
    stretch?: boolean
    scale?: boolean
    rotate?: boolean
    keepAspectRatio?: Condition
  }
  export interface TransformEvent {
    type: string
    feature?: Feature
    features: Collection<Feature>
    coordinate?: Coordinate
  }

  export default class Transform extends Pointer {
    constructor(options?: Options)
    /** Styles of the handles, by the name of the handle. */
    style: Record<string, Style[]>
    /** `null` clears the selection. */
    select(feature: Feature | null, add?: boolean): void
    getFeatures(): Collection<Feature>
  }
}
