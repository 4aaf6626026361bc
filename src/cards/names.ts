/*
 * Publishes the card templates, transformers and widgets under dotted names as a side effect of
 * being imported; it exports nothing itself.
 */
import { publish, publishAll } from '../foundation/names/names.ts';
import { Templates } from './templates/templates.ts';
import { SurfaceTransformer } from './transformer/first-transformer.ts';
import { SurfaceTransformerV2 } from './transformer/record-transformer.ts';
import { TransformSurface } from './transformer/transform-surface.ts';
import { VerdelWidget } from './widgets/base-map-widget.ts';
import { Location } from './widgets/location-widget.ts';
import { StencilClassWidgetList } from './widgets/stencil-list.ts';
import { StencilClassWidget } from './widgets/stencil-widget.ts';
import { StopWatch } from './widgets/stopwatch-widget.ts';
import { activeWidgets, IWidget } from './widgets/widget.ts';

// The shorthand keys serve as names, so renaming a class here changes its key too.
publishAll('Qel.Toolkit.UI.Widgets', {
  IWidget,
  Location,
  StencilClassWidget,
  StencilClassWidgetList,
  StopWatch,
  activeWidgets,
});
// Sits directly under UI, beside Widgets, and is therefore published by its full name.
publish('Qel.Toolkit.UI.VerdelWidget', VerdelWidget);
publishAll('Qel.Util', { Templates, SurfaceTransformer, SurfaceTransformerV2, TransformSurface });
