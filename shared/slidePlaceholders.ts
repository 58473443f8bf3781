/** Of a slide's XML: the shapes that are there for a text, but for the small ones at its foot. */
export const TEXT_PLACEHOLDER =
  /<p:sp>(?:(?!<\/p:sp>).)*<p:ph\b(?![^>]*"(?:dt|ftr|hdr|sldNum|pic|chart|tbl|dgm|media|clipArt)")(?:(?!<\/p:sp>).)*<\/p:sp>/gs;
