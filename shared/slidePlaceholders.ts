/** Finds the shapes in a slide's XML that are there to hold text. Date, footer, header and slide number don't count. */
export const TEXT_PLACEHOLDER =
  /<p:sp>(?:(?!<\/p:sp>).)*<p:ph\b(?![^>]*"(?:dt|ftr|hdr|sldNum|pic|chart|tbl|dgm|media|clipArt)")(?:(?!<\/p:sp>).)*<\/p:sp>/gs;
